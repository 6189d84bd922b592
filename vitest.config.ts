import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

// Tests start login shells. Whatever the person's own profile does, it must not slow them down or change them.
const home = mkdtempSync(join(tmpdir(), 'orvane-home-'))
process.once('exit', () => rmSync(home, { recursive: true, force: true }))
// Git would start a second program behind every commit, to see whether it should tidy up.
const gitSettings = join(home, 'gitconfig')
writeFileSync(gitSettings, '[maintenance]\n\tauto = false\n')
/** Most of what fails on a Mac only, fails on Linux with its rules, too. */
const asMac =
  process.env.ORVANE_TEST_AS_MAC === '1' ? `--import=${new URL('test/as-mac.mjs', import.meta.url)}` : null
/** Each process has a processor for itself only: more threads that clean up would keep the others waiting. */
const execArgv = ['--single-threaded-gc', ...(asMac ? [asMac] : [])]
const env = {
  ...(asMac && { NODE_OPTIONS: asMac }),
  HOME: home,
  GIT_CONFIG_SYSTEM: gitSettings,
  // Orvane asks the person's login shell for programs and variables; the tests write start files for this one.
  SHELL: '/bin/bash',
  // Older versions of macOS lack the one that Linux always has.
  LC_ALL: process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8',
  // The bash of macOS would greet with an advertisement for zsh.
  BASH_SILENCE_DEPRECATION_WARNING: '1',
}
// These name start files outside the home folder.
for (const name of ['ZDOTDIR', 'BASH_ENV', 'ENV']) delete process.env[name]
// Each Node.js that starts would read all of these first, and tests go to no other machine.
delete process.env.NODE_EXTRA_CA_CERTS

/** The largest files begin first. These take longer than their size tells, and would go on alone at the end. */
const LONG = ['schedule', 'desktop', 'loops', 'agent-status', 'installed', 'drafts']
/** Unit tests that mostly wait for agents, other machines and git. */
const WAITING =
  /\/src\/main\/(?:composition|control-api|conversation|login-shell|new-sessions|plugins|records\/worktree|remote|schedule\/loop-m|source-control|typing)/
const isLong = ({ moduleId }: TestSpecification) =>
  WAITING.test(moduleId) || (moduleId.includes('/e2e/') && LONG.includes(basename(moduleId, '.test.ts')))

class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter(file => !isLong(file))]
  }
}

/** Far above what anything takes: only what never ends, or never comes, should fail on a busy machine. */
const patience = {
  testTimeout: 240_000,
  hookTimeout: 240_000,
  expect: { poll: { timeout: 40_000 } },
}

export default defineConfig({
  test: {
    sequence: { sequencer: LongFilesFirst },
    projects: [
      {
        test: {
          name: 'unit',
          // These first, and then whole applications, which take all processors.
          sequence: { groupOrder: 0 },
          include: ['{src,tellwick,test,scripts}/**/*.test.{ts,tsx,mjs}'],
          setupFiles: ['test/fresh-start.ts'],
          // Starting a process for each of them would take longer than most tests.
          isolate: false,
          // While some wait, others work.
          maxWorkers: availableParallelism() + 2,
          restoreMocks: true,
          unstubEnvs: true,
          unstubGlobals: true,
          ...patience,
          env,
          execArgv,
        },
      },
      // Whole applications with a browser each. More of them at once take as long, since they only keep one another waiting.
      {
        test: {
          name: 'e2e',
          sequence: { groupOrder: 1 },
          include: ['e2e/*.test.ts'],
          ...patience,
          maxWorkers: Math.ceil(availableParallelism() * 0.6),
          // A process for each file would load the browser's client anew, and share nothing else worth keeping apart.
          isolate: false,
          env,
          execArgv,
        },
      },
      // Needs the engine of the iPhones' browsers, so `npm run webkit` alone runs it.
      {
        test: {
          name: 'webkit',
          sequence: { groupOrder: 2 },
          include: ['e2e/webkit/*.test.ts'],
          ...patience,
          env,
          execArgv,
        },
      },
    ],
  },
})
