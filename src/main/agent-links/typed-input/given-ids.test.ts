/*
 * Runs `usedCommand` on small fake screens, twice for each row of the table: first without a
 * linked conversation, then with `OTHER` as the linked one.
 */
import { expect, test } from 'vitest'
import { newConversationId, usedCommand } from './given-ids'

const ID = newConversationId()
/**
 * Its last twelve characters are not the hash mark of the rest, so it counts only when linked.
 */
const OTHER = '01234567-89ab-4cde-8123-456789abcdef'

test.each<[what: string, rows: string[], text: string | null, isSearched?: boolean]>([
  ['behind the cursor', [`~ $ claude -c x --session-id ${ID}`], `claude -c x --session-id ${ID}`],
  ['behind a prompt without a sign', [`~ claude --session-id ${ID}`], `--session-id ${ID}`],
  ['that somebody else chose', [`~ $ claude --session-id ${OTHER}`], null],
  ['with more behind it', [`~ $ claude --session-id ${ID} -v`], null],
  ['that bash has found', [`(reverse-i-search)\`cl': claude --session-id ${ID}`], `--session-id ${ID}`, true],
  ['that zsh has found', [`~ % claude --session-id ${ID}`, 'bck-i-search: cl_'], `--session-id ${ID}`, true],
  ['that ran before', [`~ $ claude --session-id ${ID}`, '~ $ ls'], null],
])('a conversation id %s', (_, rows, text, isSearched = false) => {
  // During a search the cursor's line holds no command, so `text` falls back to the matched flag
  // and id.
  const before = isSearched ? '~ $ ' : rows.at(-1)!
  const screens = {
    screen: () => rows,
    inputLine: () => ({ before, after: '' }),
    textUpToCursor: () => rows.join(''),
  }
  expect(usedCommand(screens, 't')).toEqual(text && { text, id: ID, isSearched })
  // Linking `OTHER` must not change the answer for rows without it.
  expect(usedCommand(screens, 't', OTHER)?.id).toBe(
    rows[0]!.includes(OTHER) ? OTHER : (text && ID) || undefined,
  )
})
