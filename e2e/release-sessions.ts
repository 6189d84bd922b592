/*
 * Writes a config.json with one workspace, its sessions and their relations into a new folder,
 * under ids that follow from the names, so that a test can address each session by name.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppSettings } from '../src/shared/records/settings'

const NAMES = ['Release', 'Checkout', 'Prices', 'Refunds', 'Notes', 'Server'] as const
export type Name = (typeof NAMES)[number]
/**
 * Counts from 1: 'Release' begins with 1, 'Server' with 6.
 */
export const idOf = (name: Name) => `${NAMES.indexOf(name) + 1}0000000-0000-4000-8000-000000000000`

/**
 * The order sets `at`, from 1 to 3. Notes and Server stand in no pair.
 */
const OPENED: readonly (readonly [from: Name, to: Name])[] = [
  ['Release', 'Checkout'],
  ['Checkout', 'Prices'],
  ['Checkout', 'Refunds'],
]

/** Stores six sessions in `home`, four of which opened one another. Answers the new user-data folder. */
export function storeReleaseSessions(home: string, settings: Partial<AppSettings> = {}): string {
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const sessions = NAMES.map(name => ({ id: idOf(name), name, cwd: home, type: 'regular' }))
  // The three settings after the spread win over the caller's.
  const records = {
    workspaces: [{ id: 'w', name: 'work', path: home, createdAt: 1, sessions }],
    sessionRelations: OPENED.map(([from, to], place) => ({
      from: idOf(from),
      to: idOf(to),
      kind: 'opened',
      at: place + 1,
    })),
    settings: {
      ...settings,
      showHomeWorkspace: false,
      defaultShell: '/bin/bash',
      hasCompletedOnboarding: true,
    },
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify(records))
  return userData
}
