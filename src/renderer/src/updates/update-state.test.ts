/*
 * Runs `afterStatus` through one table: each row lays a few fields over `NO_UPDATE`, applies a
 * status and names the fields that matter afterwards.
 */
import { expect, test } from 'vitest'
import type { UpdateStatus } from '../../../shared/updates'
import { afterStatus, NO_UPDATE, type UpdateState } from './update-state'

/**
 * Shared by three rows, because the same error leads to a different state depending on the phase
 * it meets.
 */
const failure: UpdateStatus = { status: 'error', message: 'no connection' }

test.each<[string, Partial<UpdateState>, UpdateStatus, Partial<UpdateState>]>([
  [
    'a failed download can be tried again',
    { phase: 'downloading' },
    failure,
    { phase: 'available', isShown: true, problem: 'no connection' },
  ],
  [
    'so can a failed installation',
    { phase: 'installing' },
    failure,
    { phase: 'ready', isShown: true, problem: 'no connection' },
  ],
  [
    'a failed check is nobody’s concern',
    { phase: 'ready' },
    failure,
    { phase: 'ready', isShown: false, problem: null },
  ],
  [
    'the next try forgets the failure',
    { problem: 'no connection' },
    { status: 'downloading', percent: 3 },
    { phase: 'downloading', percent: 3, problem: null },
  ],
  [
    'a finished download shows itself, even when it was put off',
    { phase: 'downloading' },
    { status: 'ready', version: '2.0.0' },
    { phase: 'ready', isShown: true, version: '2.0.0' },
  ],
  [
    'what a check finds changes nothing',
    { phase: 'downloading' },
    { status: 'available', version: '2.0.0' },
    { phase: 'downloading', version: '' },
  ],
])('%s', (_, before, status, after) => {
  // Compares only the fields that a row names. The notice starts hidden in `NO_UPDATE`, so
  // `isShown: true` in a result was set by the status.
  expect(afterStatus({ ...NO_UPDATE, ...before }, status)).toMatchObject(after)
})
