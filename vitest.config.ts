import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { defineConfig } from 'vitest/config'

// Tests start login shells. Whatever the person's own profile does, it must not slow them down or change them.
const home = mkdtempSync(join(tmpdir(), 'orvane-home-'))
process.once('exit', () => rmSync(home, { recursive: true, force: true }))
const env = { HOME: home, LC_ALL: 'C.UTF-8' }
// These name start files outside the home folder.
for (const name of ['ZDOTDIR', 'BASH_ENV', 'ENV']) delete process.env[name]

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{src,tellwick,test,scripts}/**/*.test.{ts,tsx,mjs}'],
          testTimeout: 20_000,
          env,
        },
      },
      // Whole applications with a browser each: a few at a time, or they would starve one another.
      {
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 90_000,
          hookTimeout: 90_000,
          maxWorkers: 4,
          env,
        },
      },
    ],
  },
})
