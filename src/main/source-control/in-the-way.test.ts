/*
 * Checks against real git that `findInTheWay` names just what a merge or rebase would replace.
 * Each test gets a new repository on `main`, where the agent's side is committed on another branch
 * and loose files are then put on the disk. The merge cases run twice, the second time with a git
 * that lacks `merge-tree`, so both ways of working out a merge must agree.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { stubGitSettings } from '../../../test/git-settings'
import { comingWithMerge, comingWithRebase, findInTheWay } from './in-the-way'

let folder: string
const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8', stdio: 'pipe' })
/**
 * The text defaults to the path, so both sides of "a file" hold the same `.env`, and it still
 * counts as in the way.
 */
const write = (path: string, text = path) => {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}
/**
 * `--force` also adds what is ignored, which the rebase test needs for its excluded `.env`.
 */
const commit = (...paths: string[]) => {
  for (const path of paths) write(path)
  git('add', '--force', '.')
  git('commit', '-q', '--allow-empty', '-m', paths.join())
}

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'in-the-way-')))
  // Git by default refuses to clone a submodule from a local path.
  stubGitSettings({ 'protocol.file.allow': 'always' })
  git('init', '-q', '-b', 'main')
  // Several files in `old` let git see later that the whole folder was renamed.
  commit('old/1', 'old/2', 'old/3', 'tracked')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

interface Case {
  /**
   * Runs on `agent`; what it leaves uncommitted, the test commits. `here` runs afterwards on
   * `main`.
   */
  there(): void
  here(): void
  found: string[]
}

const CASES: Record<string, Case> = {
  'a file': { there: () => commit('.env', 'other'), here: () => write('.env'), found: ['.env'] },
  'a file where a folder comes': {
    // Both paths meet the file `data` as their parent, and it is named once.
    there: () => commit('data/a/x', 'data/a/y'),
    here: () => write('data'),
    found: ['data'],
  },
  'a folder where a file comes': {
    there: () => commit('data'),
    here: () => write('data/a/key'),
    found: ['data/a/key'],
  },
  'a file that the agent changed and this side no longer tracks': {
    there: () => write('tracked', 'changed'),
    here: () => {
      git('rm', '-q', '--cached', 'tracked')
      git('commit', '-qm', 'Secret')
    },
    found: ['tracked'],
  },
  'another repository that files come into': {
    there: () => commit('clone/x'),
    // The walk to `clone/x` stops at `clone`, which is named as a repository without listing what
    // is in it.
    here: () => git('init', '-q', 'clone'),
    found: ['clone'],
  },
  'nothing where a submodule comes to its own folder': {
    there: () => git('submodule', '--quiet', 'add', folder, 'lib'),
    here: () => write('lib/notes'),
    found: [],
  },
  'nothing where a tracked file becomes a folder': {
    there: () => {
      git('rm', '-q', 'tracked')
      // `tracked/x` meets the file `tracked`, but the index knows that one, so `ls-files --others`
      // leaves it out.
      commit('tracked/x')
    },
    here: () => {},
    found: [],
  },
}

test.each(Object.entries(CASES))('a merge finds in its way: %s', async (_, { there, here, found }) => {
  git('switch', '-qc', 'agent')
  there()
  git('commit', '-qam', 'Agent', '--allow-empty')
  git('switch', '-q', 'main')
  // Git leaves a submodule's folder behind when switching away; the other cases have no `lib`,
  // which `force` allows.
  rmSync(join(folder, 'lib'), { recursive: true, force: true })
  here()
  const find = async () => findInTheWay(folder, await comingWithMerge(folder, 'main', 'agent'))
  expect(await find()).toEqual(found)

  // Before 2.38, git merges in the working tree only.
  const path = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  // Exits with 129, as git does for wrong usage, and passes all else on by full path, since plain
  // `git` would find this script again.
  const old = `#!/bin/sh\ncase " $* " in *" merge-tree "*) exit 129;; esac\nexec ${path} "$@"\n`
  const place = mkdtempSync(join(tmpdir(), 'old-git-'))
  writeFileSync(join(place, 'git'), old, { mode: 0o755 })
  vi.stubEnv('PATH', `${place}:${process.env['PATH']}`)
  expect(await find()).toEqual(found)
  rmSync(place, { recursive: true })
})

test('a merge finds what stands where a renamed folder takes new files', async () => {
  git('switch', '-qc', 'agent')
  commit('old/.env')
  git('switch', '-q', 'main')
  git('mv', 'old', 'new')
  git('commit', '-qm', 'Renamed')
  // The agent added `old/.env`, but merging moves it along to `new/.env`, a path that neither
  // commit has.
  write('new/.env', 'mine')
  expect(await findInTheWay(folder, await comingWithMerge(folder, 'main', 'agent'))).toEqual(['new/.env'])
})

test('a rebase finds what this side took back, and what its own commits only pass through', async () => {
  // Ignored files are those that git replaces without asking.
  write('.git/info/exclude', '.env\ntracked\n')
  git('switch', '-qc', 'agent')
  commit('theirs')
  git('switch', '-q', 'main')
  commit('.env')
  // `--cached` keeps both on the disk. `tracked` comes back with `agent`, and `.env` only while
  // the first own commit is replayed.
  git('rm', '-q', '--cached', '.env', 'tracked')
  git('commit', '-qm', 'Secrets')
  const coming = await comingWithRebase(folder, 'agent')
  expect(new Set(await findInTheWay(folder, coming))).toEqual(new Set(['.env', 'tracked']))
  // Git itself would have deleted both.
  git('rebase', '-q', 'agent')
  expect(readdirSync(folder).sort()).toEqual(['.git', 'old', 'theirs'])
})

test('a rebase can go onto a history that has nothing in common with this one', async () => {
  // The new branch starts with no files or parent. `data/x` comes as well, but nothing stands
  // there, so only `.env` is found.
  git('switch', '-q', '--orphan', 'theirs')
  commit('.env', 'data/x')
  git('switch', '-q', 'main')
  write('.env', 'mine')
  expect(await findInTheWay(folder, await comingWithRebase(folder, 'theirs'))).toEqual(['.env'])
})
