/** They take no room, turn what stands around them around, or end a line for programs and not for the eye. */
const INVISIBLE = '[[\\p{Cc}\\p{Cf}\\p{Zl}\\p{Zp}\\p{Default_Ignorable_Code_Point}\\u2800]--[\\t\\n]]'
/** Of the scripts in which joiners belong to the words, as in Persian and the languages of India. */
const JOINED = `[${'Arab Syrc Mong Nkoo Deva Beng Guru Gujr Orya Taml Telu Knda Mlym Sinh'
  .split(' ')
  .map(script => `\\p{Script=${script}}`)
  .join('')}]`
const KEPT = [
  // Most signs for people are made of several, with joiners between them.
  '(?=\\p{Emoji})\\p{RGI_Emoji}',
  `(?<=${JOINED}\\p{M}*)[\\u200c\\u200d]`,
  '\\r(?=\\n)',
].join('|')

// Browsers of older phones can't read these patterns. What phones show comes from the main process, so it passes here there.
const ANY = new RegExp(INVISIBLE, 'v')
const EACH = new RegExp(`${KEPT}|(${INVISIBLE})`, 'gv')

function replaceInvisible(text: string, replace: (sign: string) => string): string {
  if (!ANY.test(text)) return text
  return text.replace(EACH, (found, sign?: string) => (sign === undefined ? found : replace(sign)))
}

/**
 * For texts by which people judge, such as changes, names of files and commands to allow: what can't be seen stands there by its
 * number, as "⟨U+202E⟩".
 */
export const showInvisible = (text: string): string =>
  replaceInvisible(text, sign => {
    const number = sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')
    return `⟨U+${number}⟩`
  })

export const removeInvisible = (text: string): string => replaceInvisible(text, () => '')
