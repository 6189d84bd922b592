/*
 * Pins how a line is cut into tokens, where each token stands, and which words make up the last
 * command. The first table compares a short form of the tokens, since whole token objects would be
 * hard to read in rows.
 */
import { expect, test } from 'vitest'
import { lastCommandWords, lex } from './shell-lexer'

/** The tokens in short: separators as they are, operators in angle brackets, words computed by the shell with "$:". */
function summary(line: string): string[] {
  return lex(line).tokens.map(token => {
    if (token.kind === 'separator') return token.text
    if (token.kind === 'control') return `<${token.text}>`
    return token.dynamic ? `$:${token.text}` : token.text
  })
}

// The last two rows probe the nesting limit of 16. Sixteen bare "$(" only raise a count of
// parentheses at depth 1, while quotes and groups in turn go one deeper each time, so the ninth
// group would be at depth 17 and the word is given up.
test.each<[line: string, tokens: string[], complete: boolean]>([
  ['cd app && FOO=1 claude', ['cd', 'app', '&&', 'FOO=1', 'claude'], true],
  ['a;b|c&d>e', ['a', ';', 'b', '<|>', 'c', '<&>', 'd', '<>>', 'e'], true],
  ['a || b', ['a', '<|>', '<|>', 'b'], true],
  [String.raw`a\ b 'c d'"e \"f\" \n"`, ['a b', String.raw`c de "f" \n`], true],
  ['\'$HOME\' "a;b"', ['$HOME', 'a;b'], true],
  [
    'x "$A" $B `c` "`d`" $(e "f)" \')\' (g)) \\$h',
    ['x', '$:$A', '$:$B', '$:c', '$:`d`', '$:$(e "f)" \')\' (g))', '$h'],
    true,
  ],
  ['claude "half', ['claude'], false],
  ['claude $(half', ['claude'], false],
  ['claude half\\', ['claude'], false],
  ['claude\nrm', [], false],
  [`x ${'$('.repeat(16)}${')'.repeat(16)}`, ['x', `$:${'$('.repeat(16)}${')'.repeat(16)}`], true],
  [`x ${'$("'.repeat(9)}${'")'.repeat(9)}`, ['x'], false],
])('%j is split into its words and operators', (line, tokens, complete) => {
  expect(summary(line)).toEqual(tokens)
  expect(lex(line).complete).toBe(complete)
})

test('every token says where it stands in the line', () => {
  const line = 'cd "my app" && codex -m \'o3\''
  for (const token of lex(line).tokens) expect(line.slice(token.start, token.end)).toBe(token.raw)
})

test.each([
  ['cd x; claude "a b"', ['claude', '"a b"'], 6],
  ['cd x;', null, 0],
  ['claude | tee log', null, 0],
  ['claude "a', null, 0],
])('the last command of %j', (line, raw, start) => {
  const command = lastCommandWords(line)
  expect(command?.words.map(word => word.raw) ?? null).toEqual(raw)
  // Rows that expect null have no start to compare; their 0 only fills the column.
  if (command) expect(command.start).toBe(start)
})
