import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, vi } from 'vitest'

// Test files share processes, but neither modules nor what lies in the home folder.
vi.resetModules()
// Each file's modules note the end of the process for themselves.
process.setMaxListeners(0)
const before = process.env['HOME']
const home = mkdtempSync(join(tmpdir(), 'orvane-home-'))
process.env['HOME'] = home
afterAll(() => {
  // The next file would load its modules with what the last test here has put in place of the page.
  vi.unstubAllGlobals()
  process.env['HOME'] = before
  // A killed shell may write its history for a moment longer.
  rmSync(home, { recursive: true, force: true, maxRetries: 10 })
})
