/*
 * Holds `secretPrompt` to screens that end in a question for a password, to some that only
 * resemble one and to a question broken over two rows, and `validSecret` to one line without
 * control characters.
 */
import { expect, test } from 'vitest'
import { secretPrompt, validSecret } from './secret-prompt'

const long = (length: number) => '/home/dev/keys/'.padEnd(length, 'k')
/**
 * With a path of 90 characters the question has 118, still under the limit of 120, so the place of
 * the break alone decides.
 */
const wrapped = (first: number) => {
  const text = `Enter passphrase for key '${long(90)}':`
  return `${text.slice(0, first)}\n${text.slice(first)}`
}

test.each([
  ['[sudo] password for dev:', true],
  ['make\n  Password: ', 'Password:'],
  ['dev@build-host’s password:', true],
  ["Enter passphrase for key '/home/dev/.ssh/id_ed25519':", true],
  ["Enter PIN for 'card':", true],
  ['Confirm password:', true],
  ["Password for 'https://dev@github.com':", true],
  ["Username for 'https://github.com':", false],
  ...['Enter password:', 'New password:', '(current) UNIX password:', 'Retype new UNIX password:'].map(
    (prompt): [string, boolean] => [prompt, true],
  ),
  ['[sudo] password for dev: ****', '[sudo] password for dev:'],
  ['Password:\n\n', 'Password:'],
  ['Password (again)?', false],
  ['Overwrite? [y/N]:', false],
  ['Password: ok', false],
  [`Password for ${long(110)}:`, false],
  ['', false],
])('%s', (screen, prompt) => {
  // `true` expects the screen back unchanged, a string expects what trimming leaves of it, and
  // `false` expects null.
  expect(secretPrompt(screen)).toBe(prompt === true ? screen : prompt || null)
})

// A row that ends before a wide character leaves one column free.
test.each([
  [80, true],
  [79, true],
  [78, false],
])('a question that was wrapped after %d of 80 columns', (first, isFound) => {
  expect(secretPrompt(wrapped(first), 80) !== null).toBe(isFound)
})

// 4097 letters are one more than a secret may have.
test('only one line is a password', () => {
  expect(['päss wörd', '', 'a\nb', 'a\tb', 'a'.repeat(4097)].map(validSecret)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ])
})
