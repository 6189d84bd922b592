import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const STAND_INS = fileURLToPath(new URL('../test/agents/bin', import.meta.url))

/** A home folder of the test's own, whose shells show a known prompt and find the stand-in agents. */
export function newHome(): string {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-home-')))
  writeFileSync(join(home, '.bash_profile'), `PS1='at-prompt> '; PATH="${STAND_INS}:$PATH"\n`)
  return home
}

/** What ran there may write for a moment longer. */
export function removeHome(home: string): void {
  rmSync(home, { recursive: true, force: true, maxRetries: 10 })
}
