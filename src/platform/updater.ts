import { execFile, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { mkdir, open, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { finishReplacement, replaceInstallation } from './installation'
import { isRunning } from './is-running'
import { isNewer, isSigned, parseRelease, type Release } from './release-feed'
import { updateFailure } from './update-failure'

export interface UpdaterOptions {
  /** The running version. */
  version: string
  feedAddress: () => string | undefined
  /** Ships with the build (PEM, Ed25519). */
  publicKey: string | undefined
  /** The folder that the application was unpacked into; an update takes its place. */
  installation: string
  quit: () => void
  notify: (title: string, text: string) => void
  system?: string
}

interface UpdaterEvents {
  checking: []
  available: [version: string]
  'not-available': [version: string]
  /** 0 to 100, told whenever the whole percentage changes. */
  progress: [percent: number]
  downloaded: [version: string]
  error: [Error]
}

/** In the folder of a download: the process that it belongs to. */
const OWNER = 'process'
const CHECK_TIMEOUT_MS = 30_000
const MOST_FEED_BYTES = 1_000_000

/**
 * Keeps the application up to date from its release feed. Nothing is downloaded unasked. A downloaded update
 * lies unpacked beside the installation and takes its place when the application ends. Every failure is both
 * told as `error` and thrown to the caller.
 */
export class Updater extends EventEmitter<UpdaterEvents> {
  private readonly system: string
  /** Beside the installation, because a folder can only be renamed within one file system. */
  private readonly staging: string
  private found: { release: Release; feedAddress: string } | undefined
  private download: Promise<void> | undefined
  private downloadedVersion: string | undefined
  private announces = false
  private restarts = false

  constructor(private readonly options: UpdaterOptions) {
    super()
    this.system = options.system ?? `${process.platform}-${process.arch}`
    this.staging = `${options.installation}.update`
  }

  /** Without one, as after most installations, there is nothing to check. */
  get hasFeed(): boolean {
    return !!this.options.feedAddress()
  }

  /** Answers what the feed names, which may be the running version. */
  async checkForUpdates(): Promise<Release> {
    return this.reportingErrors(async () => {
      this.emit('checking')
      const feedAddress = this.options.feedAddress()
      if (!feedAddress) throw new Error('No release feed is set')
      const answer = await fetch(feedAddress, { signal: AbortSignal.timeout(CHECK_TIMEOUT_MS) })
      if (!answer.ok) throw new Error(`The release feed answered ${answer.status}`)
      const release = parseRelease(JSON.parse(await readFeed(answer)))
      const isNew = isNewer(release.version, this.options.version)
      this.found = isNew ? { release, feedAddress } : undefined
      this.emit(isNew ? 'available' : 'not-available', release.version)
      return release
    })
  }

  /** What an Orvane left that was killed while it downloaded or installed an update. */
  removeLeftovers(): void {
    try {
      finishReplacement(this.options.installation)
      if (!this.isOthers()) rmSync(this.staging, { recursive: true, force: true })
    } catch (error) {
      console.error('[updates] What is left of an update could not be removed:', error)
    }
  }

  /** Also shows a system notice once an update that was found has been downloaded. */
  async checkForUpdatesAndNotify(): Promise<void> {
    this.announces = true
    if (this.hasFeed) await this.checkForUpdates().catch(() => {})
  }

  /** Downloads the update that the last check found. */
  downloadUpdate(): Promise<void> {
    this.download ??= this.reportingErrors(() => this.fetchUpdate()).finally(() => {
      this.download = undefined
    })
    return this.download
  }

  /** Ends the application, which starts again in the new version. */
  quitAndInstall(): void {
    this.restarts = true
    this.options.quit()
  }

  /** To be called as the last thing before the application ends. */
  installDownloaded(): void {
    const { installation } = this.options
    try {
      if (this.downloadedVersion) replaceInstallation(installation, join(this.staging, 'orvane'))
      // Nor is half a download of any use later.
      if (this.downloadedVersion || this.download) rmSync(this.staging, { recursive: true, force: true })
    } catch (error) {
      this.emit('error', error as Error)
    }
    if (this.restarts) startAfterExit(join(installation, 'orvane'))
  }

  private async fetchUpdate(): Promise<void> {
    if (!this.found) throw new Error('There is no update to download')
    const { release, feedAddress } = this.found
    const archive = release.archives[this.system]
    if (!archive) throw new Error(`Version ${release.version} is not there for ${this.system}`)
    if (!this.options.publicKey) throw new Error('This build has no key to check updates with')
    if (!isSigned(release, this.system, this.options.publicKey)) {
      throw new Error('The update is not signed by the maker of this build')
    }
    if (this.downloadedVersion !== release.version) {
      this.downloadedVersion = undefined
      await this.unpackVerified(new URL(archive.url, feedAddress), archive.size, archive.sha256)
      this.downloadedVersion = release.version
    }
    this.emit('downloaded', release.version)
    if (this.announces) {
      this.options.notify(`Orvane ${release.version} is ready`, 'It is installed when you quit Orvane.')
    }
  }

  private async unpackVerified(address: URL, size: number, sha256: string): Promise<void> {
    if (this.isOthers())
      throw new Error('Another Orvane runs from the same folder, and updates it when it ends')
    await rm(this.staging, { recursive: true, force: true })
    await mkdir(this.staging)
    try {
      await writeFile(join(this.staging, OWNER), String(process.pid))
      const file = join(this.staging, 'orvane.tar.gz')
      if ((await this.save(address, file, size)) !== sha256) {
        throw new Error('The downloaded update is damaged: its checksum is wrong')
      }
      await promisify(execFile)('tar', ['-xzf', file, '-C', this.staging], {
        env: { ...process.env, LC_ALL: 'C' },
      })
      await rm(file)
      const program = join(this.staging, 'orvane', 'orvane')
      if (!existsSync(program)) throw new Error('The update has no program in it')
      // It may be for newer systems than this one, and would leave the person without any that starts.
      await promisify(execFile)(program, ['--version']).catch(({ stderr, message }) => {
        throw new Error(`The update doesn't run here: ${stderr?.trim() || message}`)
      })
    } catch (error) {
      await rm(this.staging, { recursive: true, force: true })
      throw error
    }
  }

  /** Answers the digest of what was saved. */
  private async save(address: URL, path: string, size: number): Promise<string> {
    const answer = await fetch(address)
    if (!answer.ok || !answer.body) throw new Error(`The update's address answered ${answer.status}`)
    const digest = createHash('sha256')
    const file = await open(path, 'wx')
    try {
      let received = 0
      let told = -1
      for await (const chunk of answer.body) {
        received += chunk.length
        if (received > size) throw new Error('The downloaded update is larger than announced')
        digest.update(chunk)
        await file.writeFile(chunk)
        const percent = (received / size) * 100
        if (Math.round(percent) === told) continue
        told = Math.round(percent)
        this.emit('progress', percent)
      }
    } finally {
      await file.close()
    }
    return digest.digest('hex')
  }

  /** Started with another user-data folder, an Orvane may run from here, too, whose update waits for its end. */
  private isOthers(): boolean {
    const owner = join(this.staging, OWNER)
    const pid = existsSync(owner) ? Number(readFileSync(owner, 'utf8')) : 0
    return pid > 0 && pid !== process.pid && isRunning(pid)
  }

  private async reportingErrors<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    try {
      return await work()
    } catch (error) {
      const failure = updateFailure(error, dirname(this.staging))
      this.emit('error', failure)
      throw failure
    }
  }
}

async function readFeed({ body }: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    if (size > MOST_FEED_BYTES) throw new Error('The release feed is too long')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}

/** While this process runs, a second start would only bring it forward. */
function startAfterExit(program: string): void {
  const waitAndStart = 'while kill -0 "$1" 2>/dev/null; do sleep 0.1; done; exec "$2"'
  spawn('sh', ['-c', waitAndStart, 'sh', String(process.pid), program], {
    detached: true,
    stdio: 'ignore',
  }).unref()
}
