import { readStorage, writeStorage } from './local-storage'

const COMPOSES_KEY = 'writes-with-input-method'
const COMPOSED = /[\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Han}]/u

addEventListener('compositionend', ({ data }) => {
  if (COMPOSED.test(data)) writeStorage(COMPOSES_KEY, '1')
})

/**
 * Whether somebody has written Korean, Chinese or Japanese here. An input method hears only keys that are pressed in a field: for
 * these people, a field must have the keyboard before the first key, which would arrive as a Latin letter.
 */
export const composes = () => readStorage(COMPOSES_KEY) !== null
