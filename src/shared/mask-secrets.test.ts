/*
 * Checks both what maskSecretLines hides and what it must leave as it is. One table runs single
 * lines and compares the text and the count of hidden secrets. The tests after it pass several
 * lines, where a key spans some of them or a secret is split between two, so joining decides the
 * outcome. The last two cover the home folder with the user name, and the time that very long
 * lines take.
 */
import { describe, expect, test } from 'vitest'
import { processorTime } from '../../test/processor-time'
import { MASK, maskSecretLines } from './mask-secrets'

/**
 * Gives exactly as many characters as asked for, x(3) being "x7x". With letters and digits alone
 * it fits the character class of each token form, so only the length decides whether a form
 * matches.
 */
const x = (length: number) => 'x7'.repeat(length).slice(0, length)
const X = (length: number) => x(length).toUpperCase()

// Each row holds a line, its masked form and the number of secrets. A null says that the line must
// come back unchanged, which suits the near misses, such as "sk-" with 15 characters where 16 are
// needed.
test.each<[string, string | null, number]>([
  // Prefixes stand apart from their tokens, or this file itself would look like a leak.
  ...[
    `sk-${x(16)}`,
    `ghs_${x(20)}`,
    `github_pat_${x(20)}`,
    `glpat-${x(20)}`,
    `xoxb-${x(10)}`,
    `AKIA${X(16)}`,
    `AIza${x(35)}`,
    `rk_live_${x(16)}`,
    `npm_${x(30)}`,
    `lin_api_${x(20)}`,
    `sbp_${x(20)}`,
    `qz_ingest_${x(43)}`,
    `eyJ${x(8)}.${x(8)}.${x(8)}`,
  ].map(token => [`say ${token}, twice`, `say ${MASK}, twice`, 1] satisfies [string, string, number]),
  [`sk-${x(15)} AKIA${X(17)} eyJ${x(8)}.${x(8)}`, null, 0],

  ['DB_PASSWORD=hunter2;', `DB_PASSWORD=${MASK};`, 1],
  ['"apiKeys" : "four, five"', `"apiKeys" : "${MASK}, five"`, 1],
  ['API_KEY_OLD=abcd private-key: efgh', `API_KEY_OLD=${MASK} private-key: ${MASK}`, 2],
  ['A_TOKEN: four\\nB_TOKEN: five', `A_TOKEN: ${MASK}TOKEN: ${MASK}`, 2],
  ['token: password: hunter2', `token: password: ${MASK}`, 1],
  ['password=abc', null, 0],
  ['the token and the password', null, 0],
  [`token=sk-${x(16)}`, `token=${MASK}`, 1],

  [`Authorization: Bearer ${x(40)}`, `Authorization: Bearer ${MASK}`, 1],
  [`X-Auth-Token: Bearer ${x(40)}`, `X-Auth-Token: Bearer ${MASK}`, 1],
  ['Basic rules: Bearer of news', null, 0],
  ['postgres://dev:p4ss@db/x redis://:p4ss@db', `postgres://dev:${MASK}@db/x redis://:${MASK}@db`, 2],
  ['see http://localhost:8080/a@b', null, 0],

  ['login --password hunter2 -v', `login --password ${MASK} -v`, 1],
  [`x --auth-token "sk-${x(16)}" --passphrase 'two words'`, `x --auth-token ${MASK} --passphrase ${MASK}`, 2],
  [`login --password ${MASK}`, null, 0],
  ['x --token $TOKEN --token "$TOKEN" --token <token> --password --token-file here', null, 0],
  ['curl -su me:hunter2 --user "me:p:4" /x', `curl -su me:${MASK} --user "me:${MASK}" /x`, 2],
  ['docker run -u 1000:1000 -u node:node x && curl -u "me:$PASS" -u me a:b', null, 0],
])('%s', (line, masked, count) => {
  expect(maskSecretLines([line])).toEqual({ lines: [masked ?? line], masked: count })
})

describe('private keys', () => {
  // Builds the marker from its kind, so that the rows can differ in the kind alone: "PUBLIC KEY"
  // and "PGP PRIVATE KEY BLOCK" must not open a block.
  const begin = (kind: string) => `-----BEGIN ${kind}-----`
  const end = (kind: string) => `-----END ${kind}-----`

  test.each([
    ['a block', ['a', begin('RSA PRIVATE KEY'), 'MIIE', end('RSA PRIVATE KEY'), 'b'], 'a***b'],
    ['a block without an end', [begin('PRIVATE KEY'), 'MIIE', 'b'], '***'],
    ['a key on one line', [`${begin('PRIVATE KEY')}MIIE${end('PRIVATE KEY')}`, 'b'], '*b'],
    [
      'one key right after another',
      [begin('PRIVATE KEY'), end('PRIVATE KEY') + begin('PRIVATE KEY'), 'MIIE', end('PRIVATE KEY'), 'b'],
      '****b',
    ],
    ['a public key', [begin('PUBLIC KEY'), 'b'], `${begin('PUBLIC KEY')}b`],
    ['a PGP block', [begin('PGP PRIVATE KEY BLOCK'), 'b'], `${begin('PGP PRIVATE KEY BLOCK')}b`],
  ])('%s', (_case, lines, expected) => {
    const result = maskSecretLines(lines)
    // Each hidden line becomes one "*", so "a***b" means three lines replaced between two that
    // stayed. Splitting that at "*" gives four pieces, and one less is the expected count.
    expect(result.lines.join('').replaceAll(MASK, '*')).toBe(expected)
    expect(result.masked).toBe(expected.split('*').length - 1)
  })
})

test('a secret that a program broke over lines', () => {
  // Ten characters behind "sk-" are too few for a token, and twenty are enough. The first join
  // therefore uncovers the secret, and the second takes in its last ten characters, which makes
  // one line of three.
  const lines = ['use', `the key sk-${x(10)}`, x(10), `${x(10)} now`, 'and', 'go on']
  expect(maskSecretLines(lines)).toEqual({ lines: ['use', `the key ${MASK} now`, 'and', 'go on'], masked: 1 })
  expect(maskSecretLines(lines, { joinLines: false })).toEqual({ lines, masked: 0 })
})

test.each([
  [['POSTGRES_PASSWORD: hunter2', 'POSTGRES_REPLICATION_PASSWORD: hunter3']],
  [['password: hunter2', `Bearer ${x(40)}`]],
])('secrets in lines that follow each other: %j', lines => {
  // Each line holds a whole secret of its own. Joined, the first value would run on into the
  // second line, so the result with joining has to equal the one without.
  const apart = maskSecretLines(lines, { joinLines: false })
  expect(apart.masked).toBe(2)
  expect(maskSecretLines(lines)).toEqual(apart)
})

test('the home folder and the user name', () => {
  const mask = (line: string, username: string) =>
    maskSecretLines([line], { homeDir: '/Users/dev', username }).lines[0]
  // The user name gives way only in front of "@", so the last "dev" stays. In the next line "ed"
  // is kept even there, being shorter than three characters.
  expect(mask('dev@mac /Users/dev/x dev', 'dev')).toBe('user@mac ~/x dev')
  expect(mask('ed@mac', 'ed')).toBe('ed@mac')
})

test('long lines cost no more than their length', () => {
  // The pieces resemble beginnings of what the patterns look for. A pattern that read on to the
  // end of the line from each of them would need time that grows with the square of the length;
  // even "--" makes a line of 100,000 characters.
  const pieces = [
    'eyJaaaaaaaa-',
    'token-',
    'token:a-',
    'token=',
    'a.b-',
    'a://b:',
    'password  ',
    'Bearer ',
    '--',
    '--token ',
    'curl -u',
    ' -u',
    '--token "',
  ]
  for (const piece of pieces) {
    const line = piece.repeat(50_000)
    expect(
      processorTime(() => maskSecretLines([line])),
      piece,
    ).toBeLessThan(1000)
  }
})
