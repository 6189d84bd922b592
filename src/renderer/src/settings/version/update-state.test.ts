/*
 * Checks which of two values the settings go on showing when a new status is reported: the update
 * shown before or the reported one.
 */
import { expect, test } from 'vitest'
import type { UpdateStatus } from '../../../../shared/updates'
import { afterStatus, type ShownUpdate } from './update-state'

const ready: ShownUpdate = { status: 'ready', version: '2.0.0' }
const downloading: ShownUpdate = { status: 'downloading', percent: 40 }

test.each<[string, ShownUpdate, UpdateStatus, boolean]>([
  ['a finished download takes over from its progress', downloading, ready, true],
  ['a check that runs by itself leaves the download', downloading, { status: 'checking' }, false],
  ['so does what it finds', downloading, { status: 'available', version: '2.0.0' }, false],
  ['a downloaded version can still be installed', ready, { status: 'available', version: '2.0.0' }, false],
  ['a newer one can be downloaded', ready, { status: 'available', version: '3.0.0' }, true],
  ['a failure is shown', downloading, { status: 'error', message: 'no connection' }, true],
])('%s', (_, update, next, isTaken) => {
  // toBe compares identity, so afterStatus has to hand back one of its two arguments itself, not a
  // copy with the same content.
  expect(afterStatus(update, next)).toBe(isTaken ? next : update)
})
