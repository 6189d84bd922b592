/*
 * Tests how the message box reads commands, mentions and session links: which menu a caret opens,
 * how commands are ranked, how a skill's prefix is rewritten and which pieces of a message are
 * marked. Small helpers turn the results into short strings or lists, so that an expectation can
 * be read beside its input. The last test bounds the processor time for very long input.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../../../test/processor-time'
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import { mayNameCommand, rankCommands, skillTriggerFor } from './commands'
import { composerPieces } from './tokens'
import { activeTrigger, type SlashTrigger } from './trigger'

const command = (name: string, more: Partial<ChatCommand> = {}): ChatCommand => ({
  name,
  description: '',
  source: 'skill',
  ...more,
})

// A result is prefix and query, then the index of the prefix: in "one\n/re" the slash stands at 4,
// behind three letters and the line break. Null means that no menu opens.
test.each([
  // Claude Code, then Codex: what a text with the caret at its end opens.
  ['/', '/ 0', '/ 0'],
  ['/re', '/re 0', '/re 0'],
  ['one\n/re', '/re 4', '/re 4'],
  ['$re', null, '$re 0'],
  ['then /re', '/re 5 inline', null],
  ['then $re', null, '$re 5 inline'],
  ['then\t/plug:in.x-y', '/plug:in.x-y 5 inline', null],
  ['a/b', null, null],
  ['/re view', null, null],
  ['@', '@ 0', '@ 0'],
  ['see @src/a-b.ts', '@src/a-b.ts 4', '@src/a-b.ts 4'],
  ['one\n@x', '@x 4', '@x 4'],
  ['"@x', null, null],
  ['me@x', null, null],
  ['@"My Notes', null, null],
])('%j opens the right menu', (text, claude, codex) => {
  // The caret stands before "/later", so these letters must not turn up in the query.
  const opened = (isCodex: boolean) => {
    // What follows the caret counts for nothing.
    const trigger = activeTrigger(`${text}/later`, text.length, isCodex)
    if (!trigger) return null
    const { start, query } = trigger
    if (trigger.kind === 'file') return `@${query} ${start}`
    return `${trigger.prefix}${query} ${start}${trigger.inline ? ' inline' : ''}`
  }
  expect(opened(false)).toBe(claude)
  expect(opened(true)).toBe(codex)
})

test('commands are ranked by how they match, then by use, then by whose they are', () => {
  const slash = (query: string, more: Partial<SlashTrigger> = {}): SlashTrigger => ({
    kind: 'slash',
    prefix: '/',
    query,
    start: 0,
    ...more,
  })
  const names = (...args: Parameters<typeof rankCommands>) => rankCommands(...args).map(({ name }) => name)

  const all = ['prereview', 'pr-review', 'review', 'plug:revert', 'other'].map(name => command(name))
  // The scores are 3 for "review", 2 for the two with a part that begins with "rev", and 1 for
  // "prereview". The tie at 2 goes by name.
  expect(names(all, slash('REV'))).toEqual(['review', 'plug:revert', 'pr-review', 'prereview'])
  // Nine uses don't help: an exact match scores 4, a mere beginning 3.
  const longer = command('review-pr', { uses: 9 })
  expect(names([longer, command('review', { source: 'builtin' })], slash('Review'))[0]).toBe('review')

  const used = [
    command('a-builtin', { source: 'builtin' }),
    command('b'),
    command('c', { uses: 2 }),
    command('d', { uses: 1 }),
    command('constructor'),
  ]
  // An empty query scores all alike. "d" has 1 + 2 = 3 uses, "c" has 2, the rest none; among these
  // the built-in goes last, despite its name. "constructor" would jump ahead if inherited
  // properties were counted as uses.
  expect(names(used, slash(''), { d: 2 })).toEqual(['d', 'c', 'b', 'constructor', 'a-builtin'])
  expect(names(used, slash('', { inline: true }))).not.toContain('a-builtin')

  // Two commands of one name are told apart by their prefix alone.
  const codex = [command('review', { trigger: '$' }), command('review', { source: 'builtin' })]
  expect(rankCommands(codex, slash('r', { prefix: '$' }))).toEqual([codex[0]])
  expect(rankCommands(codex, slash('r'))).toEqual([codex[1]])

  const many = Array.from({ length: 50 }, (_, index) => command(`c${index}`))
  expect(names(many, slash('c'))).toHaveLength(40)
})

test('a quick reply names a skill as the agent calls it', () => {
  const skill = command('review', { trigger: '$' })
  // The blank in front and the words behind stay; one character is exchanged.
  expect(skillTriggerFor(' /review now', [skill], true)).toBe(' $review now')
  // "/review" already names the built-in here, so it is not turned into the skill.
  expect(skillTriggerFor('/review', [skill, command('review', { source: 'builtin' })], true)).toBe('/review')
  expect(skillTriggerFor('/reviews', [skill], true)).toBe('/reviews')
  expect(skillTriggerFor('$review', [command('review')], false)).toBe('/review')
  // A built-in is no skill, so its prefix is not rewritten.
  expect(skillTriggerFor('$help', [command('help', { source: 'builtin' })], false)).toBe('$help')
  // The comma touches the word, so it does not stand by itself.
  expect(mayNameCommand('run /review, then')).toBe(false)
  expect(mayNameCommand('run\n/review')).toBe(true)
})

test('commands and sessions are marked where the agent takes them as such', () => {
  const commands = [
    command('review'),
    command('clear', { source: 'builtin' }),
    command('fix', { trigger: '$' }),
  ]
  // The keys are in lower case while the link below is in upper case: references are lowered
  // before the lookup.
  const names: Record<string, string> = { '8c41f2aa': 'Price rounding', '1c9f03aa': 'view' }
  const marked = (text: string, codex = false) => {
    const pieces = composerPieces(text, { commands, codex, sessionName: ref => names[ref] ?? null })
    // Joined together, the pieces must give back the text, with nothing lost or doubled.
    expect(pieces.map(piece => piece.text).join('')).toBe(text)
    return pieces.filter(piece => piece.kind).map(piece => piece.text)
  }
  // The built-in counts at the start, even after a blank, but not further in. "a/review" has a
  // letter before the slash.
  expect(marked(' /clear then /review and /clear or a/review')).toEqual(['/clear', '/review'])
  // The first "/review" counts for its place at the start; the last does not, as Codex takes "$"
  // inside a message.
  expect(marked('/review $fix /review', true)).toEqual(['/review', '$fix'])

  const link = '(orvane://session/8C41F2AA)'
  expect(marked(`tell Price rounding ${link} that`)).toEqual([`Price rounding ${link}`])
  // Another name before the link stays plain text, and a letter right behind the closing
  // parenthesis makes it no link.
  expect(marked(`tell Old name ${link}, and ${link}x`)).toEqual([link])
  // The name before a link can end a command's own.
  expect(marked('/review (orvane://session/1c9f03aa)')).toEqual(['view (orvane://session/1c9f03aa)'])
})

test('the longest message is read at once while it is typed', () => {
  const options = { commands: [command('a')], codex: false, sessionName: () => null }
  // Each part is repeated to about 100,000 characters, to show up a pattern or loop whose time
  // grows much faster than the text.
  for (const part of ['/a ', '$', '@', '/', 'a', '(orvane://session/', ' /a.b:c-d', '\n']) {
    const text = part.repeat(100_000 / part.length)
    const taken = processorTime(() => {
      activeTrigger(text, text.length, false)
      composerPieces(text, options)
    })
    // Far less, but machines differ.
    expect(taken, part).toBeLessThan(1000)
  }
})
