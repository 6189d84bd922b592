/*
 * Exercises how command output and pasted blocks are read out of tagged text, and how terminal
 * control sequences are stripped from what was printed. The tables pair raw text with the expected
 * reading; in those for command output, null means that the content is no such output. Streams are
 * flattened to strings such as "stderr b", so one comparison covers order, stream and text. The
 * last test bounds the processor time for inputs that would make a careless scan quadratic.
 */
import { describe, expect, test } from 'vitest'
import { processorTime } from '../../../../test/processor-time'
import { stripTerminalControls } from '../../../shared/text/terminal-controls'
import {
  bashStreams,
  capNotice,
  localCommandOutput,
  localCommandStdout,
  taggedStreams,
  unwrapPastes,
} from './tagged-text'

const out = (text: string) => `<local-command-stdout>${text}</local-command-stdout>`
const err = (text: string) => `<local-command-stderr>${text}</local-command-stderr>`

describe('what a command printed', () => {
  test.each([
    ['one after another', `${out('a')}\n ${err('b')}${out('c')} `, ['stdout a', 'stderr b', 'stdout c']],
    [
      'an output that quotes its closing tag',
      `${out('a</local-command-stdout> b')}${err('c')}`,
      ['stdout a</local-command-stdout> b', 'stderr c'],
    ],
    ['nothing at all', ' \n', []],
    ['a stray word', `${out('a')} or ${err('b')}`, null],
    ['an element that never ends', `${out('a')}<local-command-stderr>b`, null],
    ['no text', undefined, null],
  ])('%s', (_, content, streams) => {
    const read = taggedStreams(content, 'local-command')
    expect(read?.map(({ stream, text }) => `${stream} ${text}`) ?? null).toEqual(streams)
  })

  test('joined for a notice, or the standard output alone', () => {
    // The blank third output is dropped from the notice but still counts as an entry of the
    // standard output, hence the line feed at the end there.
    const content = `${out(' a ')}${err('b')}${out(' ')}`
    expect(localCommandOutput(content)).toBe('a\nb')
    expect(localCommandStdout(content)).toBe('a\n')
    expect([localCommandOutput(''), localCommandStdout('')]).toEqual(['', ''])
    expect([localCommandOutput('words'), localCommandStdout('words')]).toEqual(['', null])
  })

  // With two places where stdout could end and stderr begin, the split can't be decided, so the
  // second row gives everything between the outer tags to stdout.
  test.each([
    [' <bash-stdout>a \n</bash-stdout>\n<bash-stderr>b</bash-stderr> ', ['stdout a', 'stderr b']],
    [
      '<bash-stdout>a</bash-stdout><bash-stderr>b</bash-stdout><bash-stderr>c</bash-stderr>',
      ['stdout a</bash-stdout><bash-stderr>b</bash-stdout><bash-stderr>c'],
    ],
    ['<bash-stderr>b</bash-stderr>', ['stderr b']],
    ['<bash-stdout></bash-stderr>', null],
    ['<bash-stdout>a</bash-stdout> and more', null],
  ])('the shell escape: %s', (content, streams) => {
    expect(bashStreams(content)?.map(({ stream, text }) => `${stream} ${text}`) ?? null).toEqual(streams)
  })
})

test('a long notice ends in an ellipsis', () => {
  expect(capNotice('x'.repeat(4000))).toBe('x'.repeat(4000))
  expect(capNotice('x'.repeat(4001))).toBe(`${'x'.repeat(4000)}…`)
})

test.each([
  ['colours', 'a\u001b[31mred\u001b[0m', 'ared'],
  ['a title ended by BEL', '\u001b]0;title\u0007a', 'a'],
  ['a title ended by the string terminator', '\u001b]0;title\u001b\\a', 'a'],
  ['a title cut short by another sequence', '\u001b]0;title\u001b[1ma', 'a'],
  ['a title that never ends', 'a\u001b]0;title', 'a'],
  ['a character set', '\u001b(Ba\u001b7b', 'ab'],
  ['a sequence at the very end', 'a\u001b[3\u001b', 'a'],
  ['single control characters', 'a\r\n\tb\u0008\u007f한', 'a\n\tb한'],
])('without terminal controls: %s', (_, printed, text) => {
  expect(stripTerminalControls(printed)).toBe(text)
})

const paste = (text: string, opened = 'p1', closed = opened) =>
  `<pasted_content id="${opened}">\n${text}\n</pasted_content id="${closed}">`

// A pair is unwrapped only when both ids agree and the id is 1 to 64 letters, digits, underscores
// or hyphens. When no pair qualifies, even the outer line feeds stay, as the row with differing
// ids shows.
test.each([
  ['alone', paste('\na\nb'), 'a\nb'],
  ['between words', `see\n${paste('a')} and ${paste('b').replaceAll('\n', '\r\n')}\n`, 'see\na and b'],
  ['ids that differ', `\n${paste('a', 'p1', 'p2')}\n`, `\n${paste('a', 'p1', 'p2')}\n`],
  ['an id with other characters', paste('a', 'p 1'), paste('a', 'p 1')],
  ['an id too long', paste('a', 'p'.repeat(65)), paste('a', 'p'.repeat(65))],
  ['never closed', `${paste('a')}<pasted_content id="p">\nb`, 'a<pasted_content id="p">\nb'],
])('a pasted block: %s', (_, text, unwrapped) => {
  expect(unwrapPastes(text)).toBe(unwrapped)
})

test('text that looks like many unfinished blocks is read in one go', () => {
  const taken = processorTime(() => {
    // No closer exists, so the first failed search has to end the loop; searching again from each
    // of the 100,000 openers would reread the rest every time.
    unwrapPastes('<pasted_content id="p">\n'.repeat(100_000))
    // The line feeds stand before a final b, so trimming from the end has to stop at once instead
    // of trying each of them.
    unwrapPastes(`${paste('a')}${'\n'.repeat(300_000)}b`)
    taggedStreams(out('</local-command-stdout> x'.repeat(100_000)), 'local-command')
  })
  expect(taken).toBeLessThan(2000)
})
