/*
 * Checks the LANG and LC_ALL that withUtf8 gives a shell for an environment and a list of
 * installed locales, passed in so that the machine's own list does not matter.
 */
import { expect, test } from 'vitest'
import { withUtf8 } from './locale'

const SLIM = ['C', 'C.utf8', 'POSIX']
const FULL = [...SLIM, 'en_US', 'en_US.iso88591', 'en_US.utf8']

// An expected undefined means the variable stays unset, as LC_ALL does where the environment
// already names UTF-8. An empty LC_ALL counts as unset, so LANG=C still leads to C.UTF-8.
test.each<
  [env: Record<string, string>, installed: string[], LANG: string | undefined, LC_ALL: string | undefined]
>([
  [{}, FULL, 'en_US.UTF-8', 'en_US.UTF-8'],
  [{}, ['C', 'en_US.UTF-8'], 'en_US.UTF-8', 'en_US.UTF-8'],
  [{}, SLIM, 'C.UTF-8', 'C.UTF-8'],
  [{}, ['C', 'en_US.iso88591'], 'C.UTF-8', 'C.UTF-8'],
  [{ LANG: 'de_DE.UTF-8' }, FULL, 'de_DE.UTF-8', undefined],
  [{ LC_CTYPE: 'UTF-8' }, FULL, undefined, undefined],
  [{ LANG: 'C', LC_ALL: '' }, SLIM, 'C', 'C.UTF-8'],
  [{ LANG: 'de_DE.UTF-8', LC_ALL: 'C' }, FULL, 'de_DE.UTF-8', 'C'],
])('with %j, where %j are installed, shells get LANG=%s and LC_ALL=%s', (env, installed, LANG, LC_ALL) => {
  const { LANG: lang, LC_ALL: all } = withUtf8(env, () => installed)
  expect([lang, all]).toEqual([LANG, LC_ALL])
})
