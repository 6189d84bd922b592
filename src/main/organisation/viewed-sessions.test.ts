/*
 * Runs the recent sessions and the session tabs against a real store in a temporary folder, made
 * anew for each test and deleted after it. Both tests change the lists through the classes and
 * read them back the same way.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openStore, type RecordStore } from '../records/store'
import { RecentSessions } from './recent-sessions'
import { SessionTabs } from './session-tabs'

let folder: string
let store: RecordStore

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'viewed-'))
  store = openStore(join(folder, 'config.json'), folder)
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

// 22 pushes leave s21 down to s2. Pushing s10 again moves it to the front instead of adding a
// second entry.
test('the latest session comes first, and the list ends with the twentieth', () => {
  const recent = new RecentSessions(store)
  for (let index = 0; index < 22; index++) recent.push(`s${index}`)
  recent.push('s10')
  expect(recent.list()).toHaveLength(20)
  expect(recent.list().slice(0, 3)).toEqual(['s10', 's21', 's20'])

  recent.prune(new Set(['s10', 's21']))
  recent.forget('s10')
  expect(recent.list()).toEqual(['s21'])
})

test('an ended session loses its tab, and nothing is written for one that had none', () => {
  const tabs = new SessionTabs(store)
  // The doubled c and the preview x, which has no tab, must both be gone when the tabs are read.
  tabs.set({ ids: ['a', 'b', 'c', 'c'], activeId: 'c', previewIds: ['b', 'x'] })
  tabs.forget('c')
  expect(tabs.get()).toEqual({ ids: ['a', 'b'], activeId: null, previewIds: ['b'] })

  // Spied on only now, so that the writes above don't count.
  const write = vi.spyOn(store, 'set')
  tabs.forget('c')
  tabs.prune(new Set(['a', 'b']))
  new RecentSessions(store).forget('c')
  expect(write).not.toHaveBeenCalled()
})
