import { spawn } from 'node:child_process'
import { realpath, stat } from 'node:fs/promises'
import { hostname } from 'node:os'
import { dirname, isAbsolute } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { type LookInTime, lookAnyTime } from './look-in-time'

export interface OpenRequest {
  /** An address for its own program, a file or folder for its own program, a file to be shown in its folder, or a browser. */
  kind: 'address' | 'path' | 'reveal' | 'browser'
  target: string
  /** What the browser is to show. */
  address?: string
}

/** Hands a request to the system; answers an error text, empty when it worked. */
export type OpenWithSystem = (request: OpenRequest) => Promise<string>

/**
 * Opens addresses, files and folders with the programs that the system has for them. Every method answers an
 * error text, which is empty when it worked.
 */
export class Openers {
  constructor(
    private readonly open: OpenWithSystem,
    private readonly inTime: LookInTime = lookAnyTime,
  ) {}

  /** A file is shown in its folder: opened by an address that a program printed or sent, it might run. */
  async openAddress(address: string): Promise<string> {
    if (!URL.canParse(address)) return `Not an address: ${address}`
    const url = new URL(address)
    if (url.protocol !== 'file:') return this.open({ kind: 'address', target: url.href })
    // Programs name the machine as well, since their output may be read on another.
    if (url.hostname === hostname().toLowerCase()) url.hostname = ''
    try {
      return await this.revealFile(fileURLToPath(url))
    } catch {
      return `Not a file on this machine: ${address}`
    }
  }

  async openPath(path: string): Promise<string> {
    return (await this.missing(path)) ?? this.open({ kind: 'path', target: path })
  }

  /** As `openPath`, but what the system would run is shown in its folder. */
  async openDocument(path: string): Promise<string> {
    const missing = await this.missing(path)
    if (missing) return missing
    const isProgram = await this.inTime(path, () => wouldRun(path))
    return isProgram === false ? this.openPath(path) : this.revealFile(path)
  }

  /** The browser as the person uses it, beside the copy of it that draws our windows. macOS only. */
  async openOwnBrowser(program: string, address?: string): Promise<string> {
    return this.open({ kind: 'browser', target: program, address })
  }

  async revealFile(path: string): Promise<string> {
    return (await this.missing(path)) ?? this.open({ kind: 'reveal', target: path })
  }

  private async missing(path: string): Promise<string | undefined> {
    const gone = `No such file or folder: ${path}`
    // An absolute path also can't be taken for an option.
    if (!isAbsolute(path)) return gone
    const isThere = await this.inTime(path, () =>
      stat(path).then(
        () => true,
        () => false,
      ),
    )
    if (isThere === null) return `${path} does not answer. Its disk may be gone.`
    return isThere ? undefined : gone
  }
}

/** Programs, and files that start one when they are opened, by their endings. */
const RUN_WHEN_OPENED = /\.(?:app|command|tool|terminal|workflow|action|jar|desktop|fileloc|inetloc)$/i

async function wouldRun(path: string): Promise<boolean> {
  const target = await realpath(path)
  const found = await stat(target)
  const isProgram = found.isFile() && (found.mode & 0o111) !== 0
  return isProgram || RUN_WHEN_OPENED.test(path) || RUN_WHEN_OPENED.test(target)
}

/** A desktop without a running file manager or browser starts one in the opener's place and then never ends. */
const OPENED_AFTER_MS = 3000

export function openWithSystem(platform: NodeJS.Platform): OpenWithSystem {
  return ({ kind, target, address = [] }) => {
    if (kind === 'browser') {
      const application = target.replace(/(\.app)\/.*/, '$1')
      return start('open', ['-n', '-a', application, '--args'].concat(address))
    }
    if (platform === 'darwin') return start('open', kind === 'reveal' ? ['-R', target] : [target])
    return kind === 'reveal' ? revealOnLinux(target) : start('xdg-open', [target])
  }
}

/** Not every file manager can select a file, and a desktop may have none at all. */
async function revealOnLinux(path: string): Promise<string> {
  const problem = await start('dbus-send', [
    '--session',
    '--print-reply',
    `--reply-timeout=${OPENED_AFTER_MS}`,
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    // Commas would part it into several.
    `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
    'string:',
  ])
  return problem && start('xdg-open', [dirname(path)])
}

function start(command: string, args: string[]): Promise<string> {
  return new Promise(resolve => {
    const opener = spawn(command, args, { detached: true, stdio: 'ignore' })
    const timer = setTimeout(() => resolve(''), OPENED_AFTER_MS)
    const settle = (error: string) => {
      clearTimeout(timer)
      resolve(error)
    }
    opener.once('error', error => settle(`${command} could not be started: ${error.message}`))
    opener.once('exit', code => {
      settle(
        code === 0 ? '' : `The system found no way to open ${args.at(-1)} (${command} ended with ${code})`,
      )
    })
    opener.unref()
  })
}
