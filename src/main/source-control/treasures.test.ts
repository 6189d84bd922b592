/*
 * Checks that steps which replace files or move branches take none of a person's work before a
 * refusal or a question has named it. `openTreasury` builds a real worktree full of things that
 * can be lost, each with a check of whether it is still there and a way to give it up. The first
 * test repeats a step, giving up what each refusal names, until the step goes through. The next
 * two ask for the loss and then let it happen. The last has a smaller repository of its own, for
 * git's autostash.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { stubGitSettings } from '../../../test/git-settings'
import type { LeftCommits } from '../../shared/source-control/branches'
import { openProject } from '../records/test-project'
import { registerSourceControlRequests } from './requests'
import { openRequests } from './test-requests'

const { requests, ask } = openRequests()
registerSourceControlRequests(requests)

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
  // Steps would take submodules along.
  stubGitSettings({ 'protocol.file.allow': 'always', 'submodule.recurse': 'true' })
})

interface Treasure {
  /** How a refusal speaks of it. */
  named: RegExp
  isKept(): boolean
  /** What somebody does who reads that. */
  bringAway(): void
}

/**
 * A worktree on a commit of its own, with all that can be lost in it. The branch "agent", which is also what the worktree's
 * branch pulls, has something else in each of their places.
 */
async function openTreasury() {
  const { folder, repository, git, records, addRepository, addWorktree } = openProject()
  const library = join(folder, 'library')
  git('init', '-q', library)
  writeFileSync(join(library, 'code'), 'theirs')
  writeFileSync(join(library, '.gitignore'), 'local')
  const inLibrary = (...args: string[]) => git('-C', library, ...args)
  inLibrary('add', '.')
  inLibrary('commit', '-qm', 'First')
  // The library is a plain folder, and git won't clone a submodule from one unless
  // `protocol.file.allow` permits it.
  for (const name of ['lib', 'still']) git('submodule', '--quiet', 'add', library, name)
  writeFileSync(join(repository, '.gitignore'), '.env\ndata\n')
  for (const name of ['prices', 'keys', 'own-keys']) writeFileSync(join(repository, name), 'theirs')
  git('add', '.')
  git('commit', '-qm', 'Shop')

  const { id, path: tree } = await addWorktree(await addRepository(repository), 'own')
  const inTree = (...args: string[]) => git('-C', tree, ...args)
  const write = (name: string, text: string) => {
    mkdirSync(dirname(join(tree, name)), { recursive: true })
    writeFileSync(join(tree, name), text)
  }
  inTree('submodule', '--quiet', 'update', '--init')
  inTree('switch', '-qc', 'agent')
  for (const name of ['.env', 'data/x', 'notes', 'prices', 'keys']) write(name, 'placeholder')
  // The library ignores `local`, yet its second commit holds that file. Moving `lib` there would
  // replace the person's ignored file, while `still` stays on the first commit.
  writeFileSync(join(library, 'local'), 'placeholder')
  inLibrary('add', '--force', 'local')
  inLibrary('commit', '-qm', 'Second')
  inTree('-C', 'lib', 'pull', '-q', 'origin', 'HEAD')
  // Without `--force`, git would leave out `.env` and `data/x`, which are ignored, and the agent's
  // branch would have nothing to put in their places.
  inTree('add', '--force', '.')
  inTree('commit', '-qm', 'Of the agent')
  inTree('switch', '-q', 'own')
  inTree('branch', '-q', '--set-upstream-to=agent')
  // With a commit that the agent lacks, the branches diverge: a merge can't just fast-forward, and
  // a rebase has something to replay.
  write('more', '')
  inTree('add', '.')
  inTree('commit', '-qm', 'Own')

  inTree('switch', '-q', '--detach')
  inTree('commit', '-q', '--allow-empty', '-m', 'On no branch')
  const loose = inTree('rev-parse', 'HEAD')
  const file = (name: string, named: RegExp, bringAway: () => void): Treasure => {
    write(name, 'mine')
    const place = join(tree, name)
    // The step may have removed the file or put a folder in its place, as `data/x` does with
    // `data`. Reading it then would throw instead of answering false.
    const isFile = () => statSync(place, { throwIfNoEntry: false })?.isFile() === true
    return { named, isKept: () => isFile() && readFileSync(place, 'utf8') === 'mine', bringAway }
  }
  const submodule = (name: string) =>
    file(`${name}/code`, new RegExp(`^\\t?${name}$|unstaged changes`, 'm'), () =>
      inTree('-C', name, 'checkout', 'code'),
    )
  const remove = (name: string) => () => rmSync(join(tree, name))
  const treasures = {
    ignored: file('.env', /^\.env$/m, remove('.env')),
    ignoredFolder: file('data', /^data$/m, remove('data')),
    untracked: file('notes', /^\t?notes$/m, remove('notes')),
    uncommitted: file('prices', /^\t?prices$|unstaged changes/m, () => inTree('checkout', 'prices')),
    /** Git was told to overlook what is changed in these. The agent has left the second as it was. */
    overlooked: file('keys', /^\t?keys$|unstaged changes/m, () => {
      inTree('update-index', '--no-assume-unchanged', 'keys')
      inTree('checkout', 'keys')
    }),
    otherOverlooked: file('own-keys', /^own-keys$/m, () => {}),
    submodule: submodule('lib'),
    ignoredInSubmodule: file('lib/local', /^local$/m, remove('lib/local')),
    /** The agent left this one as it was. */
    otherSubmodule: submodule('still'),
    loose: {
      named: /on no branch/,
      // A branch or tag that leads to the commit keeps it as well as HEAD does; the reflog alone
      // doesn't count.
      isKept: () => inTree('rev-list', '--all', 'HEAD').includes(loose),
      bringAway: () => {},
    } satisfies Treasure as Treasure,
  }
  inTree('update-index', '--assume-unchanged', 'keys', 'own-keys')
  return { id, tree, loose, git: inTree, records, treasures }
}
type Treasury = Awaited<ReturnType<typeof openTreasury>>

test.each<[string, (treasury: Treasury, left?: LeftCommits) => Promise<unknown>]>([
  ['switch', ({ tree }, left) => ask('gitCheckout', tree, 'agent', left)],
  [
    'merge',
    async ({ tree }, left) => {
      // This request can answer with a failure instead of rejecting, so that is thrown for the
      // loop to see a refusal. A merge that stops at conflicts has begun, and counts as gone
      // through.
      const answer = await ask('gitMerge', tree, 'agent', 'own', left)
      if (!answer.success && !answer.data?.conflicts) throw new Error(answer.error)
    },
  ],
  ['pull and merge', ({ tree }) => ask('gitPull', tree)],
  ['pull and rebase', ({ tree }) => ask('gitPull', tree)],
])('%s: takes nothing that its refusals have not named', async (way, move) => {
  const treasury = await openTreasury()
  const { git, treasures, loose } = treasury
  // Both pulls make the same request; the end of the test's name decides here whether git merges
  // or rebases.
  git('config', 'pull.rebase', String(way.endsWith('rebase')))
  let left: LeftCommits | undefined
  // A pull needs a branch with an upstream, so the person goes back to `own`. The other steps are
  // told through `left` which commit stays behind and on what branch to keep it.
  treasures.loose.bringAway = () => {
    if (way.startsWith('pull')) git('switch', '-q', 'own')
    else left = { head: loose, keptOn: 'kept' }
  }
  const here = new Set(Object.values(treasures))
  // Ends after eleven tries at most: there are ten treasures, and each refusal has to name at
  // least one that is still here, which is then taken out.
  for (;;) {
    const refusal = await move(treasury, left).then(
      () => null,
      (error: Error) => error.message,
    )
    // Stands before the `break`, so that it also covers the step that went through.
    expect(Array.from(here, treasure => treasure.isKept())).not.toContain(false)
    if (refusal === null) break
    const named = [...here].filter(treasure => treasure.named.test(refusal))
    expect(named, refusal).not.toEqual([])
    for (const treasure of named) {
      treasure.bringAway()
      here.delete(treasure)
    }
  }
  expect(git('show', 'HEAD:.env')).toBe('placeholder')
})

test('a hard reset takes what its question counts, and leaves the submodules alone', async () => {
  const { tree, git, treasures } = await openTreasury()
  // Git refuses to replace it.
  treasures.overlooked.bringAway()
  const target = git('rev-parse', 'agent')
  const loss = await ask('gitResetLoss', tree, target)
  // The files are `.env`, `data`, `notes`, `prices` and `own-keys`. `keys` has just been restored,
  // and the changes in submodules stay, so neither counts.
  expect(loss).toMatchObject({ commits: 2, files: 5 })
  await ask('gitReset', tree, target, true, loss)
  const kept = Object.entries(treasures).filter(([, treasure]) => treasure.isKept())
  expect(kept.map(([name]) => name)).toEqual(['submodule', 'ignoredInSubmodule', 'otherSubmodule'])
})

test.each(['assume-unchanged', 'skip-worktree'])(
  'a worktree is deleted with what its question names, also of %s',
  async mark => {
    const { id, tree, git, records } = await openTreasury()
    // `openTreasury` has already marked `keys`. Were that left, the run for `skip-worktree` would
    // have both marks on it.
    git('update-index', '--no-assume-unchanged', 'keys')
    git('update-index', `--${mark}`, 'keys', 'more')
    // As in a sparse checkout.
    rmSync(join(tree, 'more'))
    // The six are `notes`, `prices`, `keys`, `own-keys` and the two submodules. `more` is marked
    // and absent, which is no loss.
    expect(await records.ask('getWorktreeLoss', id)).toMatchObject({
      data: { uncommittedFiles: 6, commits: 2, ignored: ['.env', 'data'] },
    })
    await records.ask('removeWorkspace', id)
    expect(existsSync(tree)).toBe(false)
  },
)

test.each(['merge', 'rebase'])(
  'what git puts away to pull and %s is told of, and counted as work',
  async way => {
    const { repository, git, records, addRepository, addWorktree } = openProject()
    const { id, path: tree } = await addWorktree(await addRepository(repository), 'own')
    const inTree = (...args: string[]) => git('-C', tree, ...args)
    const write = (name: string, text: string) => writeFileSync(join(tree, name), text)
    const commit = (text: string) => {
      write('prices', text)
      inTree('add', 'prices')
      inTree('commit', '-qm', text)
    }
    for (const key of ['rebase.autoStash', 'merge.autoStash']) inTree('config', key, 'true')
    inTree('config', 'pull.rebase', String(way === 'rebase'))
    // Autostash puts away changes to tracked files only, so `notes` has to be committed before a
    // change to it can be.
    write('notes', '')
    inTree('add', 'notes')
    commit('first')
    inTree('switch', '-qc', 'agent')
    commit('of the agent')
    inTree('switch', '-q', 'own')
    inTree('branch', '-q', '--set-upstream-to=agent')

    // The agent's commit changes `prices` too. The pull itself goes through, but the change that
    // was put away no longer applies, so it stays in the stash.
    write('prices', 'mine')
    await expect(ask('gitPull', tree)).rejects.toThrow('kept in git’s stash')
    expect(inTree('show', 'stash@{0}:prices')).toBe('mine')

    inTree('reset', '-q', '--hard', 'agent~')
    // Now the commits themselves conflict in `prices`, so the pull stops halfway with the change
    // to `notes` still put away. Both files count, which makes 2, although `notes` doesn't show
    // its change at that moment.
    commit('own')
    write('notes', 'mine')
    await expect(ask('gitPull', tree)).rejects.toThrow('come back when that is done')
    expect(await records.ask('getWorktreeLoss', id)).toMatchObject({ data: { uncommittedFiles: 2 } })
  },
)
