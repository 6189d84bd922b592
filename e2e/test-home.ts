import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PATH_WITH_STAND_INS } from '../test/stand-ins'

/** A home folder of the test's own, whose shells show a known prompt and find the stand-in agents. */
export function newHome(): string {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-home-')))
  writeFileSync(join(home, '.bash_profile'), `PS1='at-prompt> '; ${PATH_WITH_STAND_INS}\n`)
  return home
}

/** What ran there may write for a moment longer. */
export function removeHome(home: string): void {
  rmSync(home, { recursive: true, force: true, maxRetries: 10 })
}
