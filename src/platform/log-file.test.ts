/*
 * Writes through LogFile to a real file and reads back what stands there and in the file set
 * aside.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { LogFile } from './log-file'

test('goes on where the last run ended, and keeps as much as it holds twice', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-log-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'orvane.log')
  for (const run of [1, 2]) new LogFile(path).write(`run ${run}\n`)
  expect(readFileSync(path, 'utf8')).toMatch(/^\d{4}-\S+Z run 1\n\d{4}-\S+Z run 2\n$/)

  const log = new LogFile(path, 100)
  for (let line = 0; line < 9; line++) log.write(`line ${line}\n`)
  const kept = [`${path}.before`, path].map(file => readFileSync(file, 'utf8').match(/line \d/g))
  expect(kept).toEqual([
    ['line 2', 'line 3', 'line 4', 'line 5'],
    ['line 6', 'line 7', 'line 8'],
  ])
})
