/*
 * Checks `wasLeft` against a history file written to a temporary folder, first without that file
 * and then with five prompts.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { wasLeft } from './prompt-history'

test('a conversation is left by the command that begins another, until it is gone on with', () => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  expect(wasLeft(folder, 'one')).toBe(false)
  // The first prompt alone exceeds the 64 KiB that are read, so reading starts inside its line.
  // "three" was cleared but then spoken to again, and "four" has no line.
  const said = [
    ['x'.repeat(70_000), 'one'],
    ['/clear ', 'one'],
    ['Hello', 'two'],
    ['/clear', 'three'],
    ['Again', 'three'],
  ]
  const lines = said.map(([display, sessionId]) => JSON.stringify({ display, sessionId }))
  writeFileSync(join(folder, 'history.jsonl'), `${lines.join('\n')}\n`)
  expect(['one', 'two', 'three', 'four'].map(id => wasLeft(folder, id))).toEqual([true, false, false, false])
})
