import { spawn } from 'node:child_process'
import { endOutputWithProcess } from './run-command'

/**
 * Runs the person's shell in a session of its own and answers what it printed. An interactive shell would otherwise
 * try to take over the terminal that Orvane was started from, and be stopped for it.
 */
export function runDetachedShell(
  shell: string,
  args: readonly string[],
  { timeoutMs, maxOutputBytes }: { timeoutMs: number; maxOutputBytes: number },
): Promise<{ stdout: string; status: number | null }> {
  return new Promise((resolve, reject) => {
    const child = spawn(shell, args, { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
    endOutputWithProcess(child)
    const chunks: Buffer[] = []
    let bytes = 0
    child.stdout.on('data', (chunk: Buffer) => {
      if (bytes < maxOutputBytes) chunks.push(chunk)
      bytes += chunk.length
    })
    const timer = setTimeout(() => {
      reject(new Error(`"${shell}" gave no answer in time`))
      child.stdout.destroy()
      try {
        // With the programs that its profile started.
        process.kill(-child.pid!, 'SIGKILL')
      } catch {
        // It has ended by itself.
      }
    }, timeoutMs)
    child.once('error', error => {
      clearTimeout(timer)
      reject(error)
    })
    child.once('close', status => {
      clearTimeout(timer)
      resolve({ stdout: Buffer.concat(chunks).toString(), status })
    })
  })
}
