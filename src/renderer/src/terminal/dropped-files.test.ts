/*
 * Checks that special characters get a backslash, that paths are joined by one blank, and that
 * empty paths or those with control characters are dropped.
 */
import { expect, test } from 'vitest'
import { pathsForShell } from './dropped-files'

test.each([
  [['/a b;rm -rf $(x)'], '/a\\ b\\;rm\\ -rf\\ \\$\\(x\\)'],
  [['/Screenshot 9.41\u202fAM.png', '/한글.txt'], '/Screenshot\\ 9.41\u202fAM.png /한글.txt'],
  [['/`\'"\\!#&*<>?[]{}|~^='], '/\\`\\\'\\"\\\\\\!\\#\\&\\*\\<\\>\\?\\[\\]\\{\\}\\|\\~\\^\\='],
  [['', '/line\nbreak', '/esc\x1b', '/plain-_.,:@%+'], '/plain-_.,:@%+'],
])('%j is typed as %s', (paths, typed) => {
  expect(pathsForShell(paths)).toBe(typed)
})
