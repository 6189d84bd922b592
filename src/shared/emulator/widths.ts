import { type WidthProvider, widthProvider } from './internals'

/** Beyond the last character that is shown as an emoji by itself. */
const TABLE_LENGTH = 0x1fb00

const VARIATION_SELECTOR = 0xfe0f
const JOINER = 0x200d

/** What a character can become together with the next one, or with the one before. */
const EMOJI = 1
const TAKES_SKIN_TONE = 2
const SKIN_TONE = 4
const FLAG_LETTER = 8
/** An emoji and a joiner, which wait for another emoji. */
const OPEN = 16
/** Belongs to the letter before it, such as a vowel's sign. */
const SIGN = 32
/** Takes the next consonant into its letter. */
const VIRAMA = 64
const TAKEN_IN = 128

const SIGNS = /[\p{M}\p{Grapheme_Extend}\u0e33\u0eb3]/u
/** In Devanagari, OpenCode 1.19.5 counts each consonant of a letter but the "र". */
const VIRAMAS = /[\u094d\u09cd\u0acd\u0b4d\u0c4d\u0d4d]/
const CONSONANTS =
  /[\u0930\u0995-\u09b9\u09dc-\u09df\u09f0\u09f1\u0a95-\u0ab9\u0b15-\u0b39\u0b5c-\u0b5f\u0b71\u0c15-\u0c39\u0c58-\u0c5a\u0d15-\u0d3a]/

/** The mode in which programs count the cells of whole letters, with all their signs. */
const WHOLE_LETTERS = 2027
const VERSION = 'emoji'
const WHOLE_LETTERS_VERSION = 'letters'

/** The emulator's own way to note a character: its kind, its cells, and whether it shares those of the one before. */
const properties = (kind: number, cells: number, isJoined = false) =>
  (kind << 3) | (cells << 1) | Number(isJoined)
const kindOf = (noted: number) => noted >> 3
const cellsOf = (noted: number) => (noted >> 1) & 3

interface WidthAwareEmulator {
  readonly unicode: { register(provider: never): void; activeVersion: string }
  readonly parser: {
    registerCsiHandler(
      sequence: { prefix: string; final: string },
      handle: (numbers: (number | number[])[]) => boolean,
    ): unknown
  }
}

/** What was asked for so far, for all emulators. */
const known = new Uint16Array(TABLE_LENGTH)
const IS_KNOWN = 0x8000

/**
 * Makes emoji two cells wide, also those of several characters, as agents count them. By itself the emulator goes by a
 * Unicode that had none, and whatever follows one in a row stands some cells off.
 */
export function countEmojiAsWide(emulator: WidthAwareEmulator): void {
  const base = widthProvider(emulator)
  if (!base) return
  const ownProperties = (character: number) => {
    if (character >= TABLE_LENGTH) return properties(0, base.wcwidth(character))
    if (known[character] === 0) known[character] = propertiesOf(character, base) | IS_KNOWN
    return known[character]! & ~IS_KNOWN
  }
  const register = (version: string, join: typeof joined) => {
    const provider: WidthProvider = {
      version,
      wcwidth: character => cellsOf(ownProperties(character)),
      charProperties(character, preceding) {
        const own = ownProperties(character)
        return cellsOf(preceding) === 0 ? own : (join(character, own, preceding) ?? own)
      },
    }
    emulator.unicode.register(provider as never)
  }
  register(VERSION, joined)
  register(WHOLE_LETTERS_VERSION, joinedInLetter)
  emulator.unicode.activeVersion = VERSION
  for (const [final, version] of Object.entries({ h: WHOLE_LETTERS_VERSION, l: VERSION })) {
    emulator.parser.registerCsiHandler({ prefix: '?', final }, modes => {
      if (modes.includes(WHOLE_LETTERS)) emulator.unicode.activeVersion = version
      return false
    })
  }
}

export const countsWholeLetters = ({ unicode }: Pick<WidthAwareEmulator, 'unicode'>) =>
  unicode.activeVersion === WHOLE_LETTERS_VERSION

/** The two characters as one; null when the second stands for itself. */
function joined(character: number, own: number, preceding: number): number | null {
  const kind = kindOf(own)
  const before = kindOf(preceding)
  if (cellsOf(own) === 0) {
    if (character === VARIATION_SELECTOR && before & EMOJI) return properties(before, 2, true)
    return properties(character === JOINER && before & EMOJI ? OPEN : before, cellsOf(preceding), true)
  }
  if (kind === 0) return null
  if (kind & EMOJI && before & OPEN) return properties(kind, 2, true)
  if (kind & SKIN_TONE && before & TAKES_SKIN_TONE) return properties(EMOJI, 2, true)
  return kind & FLAG_LETTER && before & FLAG_LETTER ? properties(0, 2, true) : null
}

/** The same while the program counts whole letters. */
function joinedInLetter(character: number, own: number, preceding: number): number | null {
  const kind = kindOf(own)
  const before = kindOf(preceding)
  if (character === JOINER) return joined(character, own, preceding)
  if (character === VARIATION_SELECTOR) return properties(before, 2, true)
  const isTakenIn =
    kind & SIGN || (kind & TAKEN_IN && before & VIRAMA) || (kind & SKIN_TONE && before & TAKES_SKIN_TONE)
  return isTakenIn
    ? properties(kind & (VIRAMA | EMOJI), cellsOf(preceding), true)
    : joined(character, own, preceding)
}

function propertiesOf(character: number, base: WidthProvider): number {
  const text = String.fromCodePoint(character)
  if (/[\u{1f1e6}-\u{1f1ff}]/u.test(text)) return properties(FLAG_LETTER, 1)
  const cells = /\p{Emoji_Presentation}/u.test(text) ? 2 : base.wcwidth(character)
  const kind =
    (/\p{Emoji}/u.test(text) ? EMOJI : 0) |
    (/\p{Emoji_Modifier_Base}/u.test(text) ? TAKES_SKIN_TONE : 0) |
    (/\p{Emoji_Modifier}/u.test(text) ? SKIN_TONE : 0) |
    (SIGNS.test(text) ? SIGN : 0) |
    (VIRAMAS.test(text) ? VIRAMA : 0) |
    (CONSONANTS.test(text) ? TAKEN_IN : 0)
  return properties(kind, cells)
}
