import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { endOutputWithProcess } from '../../programs/program'

/**
 * Starts a program in a folder. Beside it, in the same process group, waits a shell that holds a pipe from Orvane: when that
 * breaks, the whole group is killed. So nothing of it is left, however Orvane ended.
 */
const START = `
(trap '' TERM; read -r _; kill -KILL 0) <&3 >/dev/null 2>&1 3<&- &
cd "$0" && exec "$@" 3<&-`

/** Runs TypeScript, which not every Node.js does by itself. */
const TYPESCRIPT_RUNNER = join(
  createRequire(import.meta.url).resolve('jiti/package.json'),
  '../lib/jiti-cli.mjs',
)

/** A plugin's server, with all that it starts. */
export interface ServerProcess {
  input: Writable
  output: Readable
  errors: Readable
  /** Also reaches what it has started. */
  signal(name: 'SIGTERM' | 'SIGKILL'): void
  /** How it ended; by then, nothing of it runs any more. Fails when it could not start. */
  ended: Promise<string>
}

export function startServerProcess(entry: string, folder: string, env: NodeJS.ProcessEnv): ServerProcess {
  const isTypeScript = /\.[mc]?ts$/.test(entry)
  const command = [process.execPath, ...(isTypeScript ? [TYPESCRIPT_RUNNER] : []), entry]
  const child = spawn('/bin/sh', ['-c', START, folder, ...command], {
    detached: true,
    // The runner would keep what it has compiled among the plugin's files.
    env: { ...env, JITI_FS_CACHE: 'false' },
    stdio: ['pipe', 'pipe', 'pipe', 'pipe'],
  })
  endOutputWithProcess(child)
  // It may end, or close its input, before it has read everything.
  for (const stream of [child.stdin, child.stdio[3]]) stream!.on('error', () => {})
  return {
    input: child.stdin!,
    output: child.stdout!,
    errors: child.stderr!,
    signal: name => signalGroup(child, name),
    ended: endOf(child),
  }
}

async function endOf(child: ChildProcess): Promise<string> {
  const [code, signal] = await once(child, 'exit')
  signalGroup(child, 'SIGKILL')
  return signal ? `stopped by ${signal}` : `exited with code ${code ?? '?'}`
}

/** The waiting shell keeps the group's number from being given to others. */
function signalGroup({ pid }: ChildProcess, name: NodeJS.Signals): void {
  try {
    process.kill(-pid!, name)
  } catch {
    // All of it has ended.
  }
}
