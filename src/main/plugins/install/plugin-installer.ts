/*
 * Turns a folder or a repository into a preview with a token, and the token into a record to
 * store. A repository is cloned into a staging folder, checked out and read there; a folder is
 * read where it lies. Both ways end in keep, which lists the files and holds the candidate in a
 * map until approve, cancel or a timer takes it out. The preview methods answer refusals as
 * values, while approve throws them. Storing the record is left to the caller.
 */
import { randomBytes } from 'node:crypto'
import { mkdir, readdir, realpath, rename, rm, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import {
  GITHUB_WEB_HOST,
  type GithubSpec,
  PLUGIN_GITHUB_SPEC_HINT,
  type PluginInstallPreview,
  type PluginPreviewAnswer,
  type PluginUpdateAnswer,
} from '../../../shared/plugins/install'
import type { PluginManifest } from '../../../shared/plugins/manifest'
import type { PluginRecord } from '../../../shared/plugins/plugins'
import { inTime } from '../../disk/in-time'
import { Refusal } from '../../refusal'
import { readManifestIn } from '../manifest'
import { refusalOf } from '../refusal-of'
import { parseGithubSpec } from './github-spec'
import { listPluginFiles } from './plugin-files'
import { checkOut, cloneRepository, diffBetween, isTooLarge, resolveCommit } from './repository'
import { installWarnings, shortCommit } from './warnings'

/**
 * An undecided preview is cancelled after 15 minutes, and a clone is deleted with it.
 */
const PREVIEW_TTL_MS = 15 * 60_000

/**
 * What a preview method has found out by itself; keep adds the files, the token and the warnings.
 */
type Found = Pick<PluginInstallPreview, 'kind' | 'manifest' | 'source'> &
  Partial<Pick<PluginInstallPreview, 'previousCommit' | 'diff' | 'diffTruncated'>>

interface Candidate {
  preview: PluginInstallPreview
  /** Holds the files that the person reads about. */
  folder: string
  timer: NodeJS.Timeout
}

interface PluginInstallerOptions {
  /** Takes the copies of repositories: a folder for each plugin, and in it one for each commit. */
  pluginsRoot: string
  /** Holds repositories until the person has decided. */
  stagingRoot: string
  /**
   * Takes the place of githubAddress when given, and gets the same "owner/repo".
   */
  cloneAddress?(repo: string): string
}

const githubAddress = (repo: string) => `https://${GITHUB_WEB_HOST}/${repo}.git`

/** Shows what would be installed, and puts it in place once the person agrees. Nothing is kept before that. */
export class PluginInstaller {
  /** By their tokens. */
  private readonly candidates = new Map<string, Candidate>()

  constructor(private readonly options: PluginInstallerOptions) {}

  async previewFolder(folder: unknown, installed: readonly PluginRecord[]): Promise<PluginPreviewAnswer> {
    try {
      const path = await findFolder(folder)
      const manifest = await manifestIn(path)
      refuseInstalled(manifest, installed)
      // Without the await, a failure in keep would get past the catch and reject instead of being
      // answered as a refusal.
      return await this.keep(path, { kind: 'install', manifest, source: { kind: 'folder', path } })
    } catch (error) {
      return refusalOf(error)
    }
  }

  async previewGithub(text: unknown, installed: readonly PluginRecord[]): Promise<PluginPreviewAnswer> {
    const spec = parseGithubSpec(text)
    if (!spec) return refusalOf(new Refusal('unreadable', PLUGIN_GITHUB_SPEC_HINT))
    return this.inStaging(async folder => {
      const { repo } = spec
      // The order matters: the clone has no files in its folder yet, so the manifest can be read
      // only after the checkout.
      const commit = await this.fetch(spec, folder)
      await checkOutSafely(repo, folder, commit)
      const manifest = await manifestIn(folder)
      refuseInstalled(manifest, installed)
      return this.keep(folder, { kind: 'install', manifest, source: { kind: 'github', repo, commit } })
    })
  }

  /** Shows what the newest commit of an installed plugin's repository would change. */
  async previewUpdate({ id, source }: PluginRecord): Promise<PluginUpdateAnswer> {
    if (source.kind === 'folder') {
      const message = 'A folder plugin is used where it is — restart it to pick up changes'
      return refusalOf(new Refusal('folder', message))
    }
    const { repo, commit: previousCommit } = source
    return this.inStaging<PluginUpdateAnswer>(async folder => {
      const commit = await this.fetch({ repo, ref: null }, folder)
      // Compared before the checkout, which would be wasted here. The status isn't "ok", so
      // inStaging deletes the clone.
      if (commit === previousCommit) return { status: 'up_to_date', commit }
      await checkOutSafely(repo, folder, commit)
      const manifest = await manifestIn(folder)
      // The id names the plugin's folder under pluginsRoot, so an update with another id would end
      // up as another plugin's copy.
      if (manifest.id !== id)
        throw new Refusal('other_plugin', `The new commit's id is "${manifest.id}", not "${id}"`)
      // When the previous commit is gone, diffBetween gives null, and spreading null adds no
      // fields. The diff then stays null in keep, which warns about it.
      return this.keep(folder, {
        kind: 'update',
        manifest,
        source: { kind: 'github', repo, commit },
        previousCommit,
        ...(await diffBetween(folder, previousCommit, commit)),
      })
    })
  }

  /** What a token stands for, as long as the person hasn't decided. */
  peek(token: string): PluginInstallPreview | null {
    return this.candidates.get(token)?.preview ?? null
  }

  /** Puts the files in place, and answers the record to store. Each token is good for one time. */
  async approve(token: string): Promise<PluginRecord> {
    // The token is used up before a file moves. A second call is refused as expired, even if the
    // first one failed.
    const candidate = this.take(token)
    if (!candidate) throw new Refusal('expired', 'This install expired — start it again')
    const { manifest, source } = candidate.preview
    let dir = candidate.folder
    if (source.kind === 'github') {
      // The commit is part of the path, so an update lies beside the copy that may still run and
      // doesn't overwrite it.
      dir = join(this.options.pluginsRoot, manifest.id, source.commit)
      await moveFiles(candidate.folder, dir)
    }
    return { id: manifest.id, source, dir, enabled: true, installedAt: Date.now() }
  }

  /**
   * Also what the timer calls. An unknown token does nothing, and a folder plugin is left alone,
   * since its files are the person's own and not a copy.
   */
  async cancel(token: string): Promise<void> {
    const candidate = this.take(token)
    if (candidate?.preview.source.kind === 'github') await remove(candidate.folder)
  }

  /** Deletes the copies of a plugin from a repository, but for one that it still runs from. */
  async removeRevisions(id: string, kept: string | null): Promise<void> {
    // The kept path is compared as a whole with the joined one, so it has to be the dir of a
    // record and not just a commit.
    const folder = join(this.options.pluginsRoot, id)
    if (kept === null) return remove(folder)
    // A folder plugin has no copies here; a folder that can't be read counts as empty.
    const names = await readdir(folder).catch(() => [])
    for (const name of names) if (join(folder, name) !== kept) await remove(join(folder, name))
  }

  /** Nobody decides any more about what an earlier run has fetched. */
  clearStaging(): Promise<void> {
    return remove(this.options.stagingRoot)
  }

  /**
   * The one way out of the map: it stops the timer too, so a candidate that is being installed
   * can't be cancelled under way. An unknown token gives undefined, which clearTimeout accepts.
   */
  private take(token: string): Candidate | undefined {
    const candidate = this.candidates.get(token)
    this.candidates.delete(token)
    clearTimeout(candidate?.timer)
    return candidate
  }

  /** Works in a folder of its own, which stays only if there is something to decide about. */
  private async inStaging<Answer extends PluginUpdateAnswer>(
    work: (folder: string) => Promise<Answer | PluginPreviewAnswer>,
  ): Promise<Answer | PluginPreviewAnswer> {
    const folder = join(this.options.stagingRoot, randomBytes(8).toString('hex'))
    try {
      // Only the parent is made here; git creates the folder itself when it clones.
      await mkdir(this.options.stagingRoot, { recursive: true })
      const answer = await work(folder)
      // An "ok" answer hands the folder over to the candidate, and from then on take decides who
      // deals with it. Other answers leave nobody who would delete it.
      if (answer.status !== 'ok') await remove(folder)
      return answer
    } catch (error) {
      await remove(folder)
      return refusalOf(error)
    }
  }

  /** Answers the commit that was asked for. */
  private async fetch({ repo, ref }: GithubSpec, folder: string): Promise<string> {
    // Takes the function out of the options before the call, so it runs without them as its
    // "this".
    const address = (this.options.cloneAddress ?? githubAddress)(repo)
    const failed = (what: string) => (error: Error) => {
      throw new Refusal('git_failed', `${what} ${repo}: ${error.message}`)
    }
    await cloneRepository(address, folder).catch(failed('Could not clone'))
    // With no ref, the default branch was wanted, so a failure lies with the repository. With one,
    // the person's ref is named as not found.
    return resolveCommit(folder, ref).catch(error => {
      if (ref === null) return failed('Could not read')(error)
      throw new Refusal('not_found', `No commit or branch "${ref}" in ${repo}`)
    })
  }

  /**
   * Lists the files before anything is registered: if that fails, no token or timer is left
   * behind, and the caller answers the refusal.
   */
  private async keep(folder: string, found: Found): Promise<PluginPreviewAnswer> {
    const { files, totalBytes, unlisted } = await listPluginFiles(folder)
    const token = randomBytes(16).toString('hex')
    const { manifest, source, previousCommit = null, diff = null, diffTruncated = false } = found
    const warnings = installWarnings(manifest, source, unlisted)
    // Only an update has a previous commit, so a plain install gets no such warning. It goes
    // first, as the person has to read the files instead.
    if (previousCommit && diff === null) warnings.unshift(noDiffWarning(previousCommit))
    const preview: PluginInstallPreview = {
      ...found,
      files,
      totalBytes,
      previousCommit,
      diff,
      diffTruncated,
      token,
      warnings,
    }
    const timer = setTimeout(() => void this.cancel(token), PREVIEW_TTL_MS)
    // A waiting preview doesn't keep the process from ending.
    timer.unref()
    this.candidates.set(token, { preview, folder, timer })
    return { status: 'ok', preview }
  }
}

const noDiffWarning = (commit: string) =>
  `The commit you have (${shortCommit(commit)}) is no longer in the repository, so there is no diff — read the files.`

/**
 * Answers the real path, without links, and this is what the preview shows and the record stores.
 * A relative path is refused, as it would depend on the working directory.
 */
async function findFolder(folder: unknown): Promise<string> {
  if (typeof folder !== 'string' || !isAbsolute(folder)) throw new Refusal('no_folder', 'Choose a folder')
  const look = async () => {
    const path = await realpath(folder)
    return { path, isFolder: (await stat(path)).isDirectory() }
  }
  // Whatever goes wrong while looking ends as "Folder not found"; a path that exists but is a file
  // gets its own sentence below.
  const found = await inTime(folder, look).catch(() => null)
  if (!found) throw new Refusal('no_folder', 'Folder not found')
  if (!found.isFolder) throw new Refusal('no_folder', 'Not a folder')
  return found.path
}

async function manifestIn(folder: string): Promise<PluginManifest> {
  const found = await readManifestIn(folder)
  if ('error' in found) throw new Refusal('bad_manifest', found.error)
  return found.manifest
}

function refuseInstalled({ id }: PluginManifest, installed: readonly PluginRecord[]): void {
  if (installed.some(plugin => plugin.id === id))
    throw new Refusal('installed', `A plugin with the id "${id}" is already installed`)
}

/**
 * Asks git for the sizes before a file is written, so a repository that is too large never unfolds
 * on the disk.
 */
async function checkOutSafely(repo: string, folder: string, commit: string): Promise<void> {
  try {
    // The await keeps a failed checkout inside this try. The refusal for the size is thrown after
    // it, or the catch would turn it into "git_failed".
    if (!(await isTooLarge(folder, commit))) return await checkOut(folder, commit)
  } catch (error) {
    throw new Refusal('git_failed', `Could not read ${repo}: ${(error as Error).message}`)
  }
  throw new Refusal('too_large', `${repo} holds more than a plugin may: over 1 GB, or too many files`)
}

/** All but the repository's own data. */
async function moveFiles(from: string, to: string): Promise<void> {
  try {
    // Goes first, so that the installed copy never holds the repository's data.
    await rm(join(from, '.git'), { recursive: true, force: true })
    // A copy of the same commit may lie here from before, and a rename onto a folder with files in
    // it fails.
    await rm(to, { recursive: true, force: true })
    await mkdir(dirname(to), { recursive: true })
    // A rename works only within one file system, so stagingRoot and pluginsRoot have to share
    // one.
    await rename(from, to)
  } catch (error) {
    // The token is spent by now, so no cancel would delete this folder later.
    await remove(from)
    throw new Refusal('not_copied', `Could not copy the plugin (${(error as Error).message.slice(0, 120)})`)
  }
}

/** What can't be deleted is in nobody's way. */
async function remove(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true, maxRetries: 2 }).catch(() => {})
}
