import { spawn } from 'node:child_process'

const ALIASES_TIMEOUT_MS = 15_000
const ALIASES_OUTPUT_BYTES = 4 * 1024 * 1024

const ALIAS_LINE = /^(?:alias\s+)?([A-Za-z0-9_.:-]+)=(.*)$/

/** Reads what the shell's "alias" command prints; other lines, such as greetings, are passed over. */
export function parseAliases(output: string): Map<string, string> {
  const aliases = new Map<string, string>()
  for (const line of output.split('\n')) {
    const match = ALIAS_LINE.exec(line.trim())
    if (match) aliases.set(match[1]!, match[2]!.replace(/^'(.*)'$/, '$1').replace(/^"(.*)"$/, '$1'))
  }
  return aliases
}

/** The aliases of the user's interactive shell, or null when they cannot be read. */
export async function loadShellAliases(shell: string): Promise<Map<string, string> | null> {
  try {
    const aliases = parseAliases(await interactiveShellOutput(shell, 'alias'))
    console.log(`[cli-session] loaded ${aliases.size} shell aliases`)
    return aliases
  } catch (error) {
    console.error('[cli-session] could not read shell aliases:', error)
    return null
  }
}

function interactiveShellOutput(shell: string, command: string): Promise<string> {
  return new Promise((resolve, reject) => {
    // In a session of its own: an interactive shell would otherwise try to take over the terminal that Orvane was
    // started from, and be stopped for it.
    const child = spawn(shell, ['-ic', command], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
    const chunks: Buffer[] = []
    let bytes = 0
    const stop = (reason: string) => {
      reject(new Error(reason))
      child.stdout.destroy()
      try {
        process.kill(-child.pid!, 'SIGKILL')
      } catch {
        // It has ended by itself.
      }
    }
    const timer = setTimeout(() => stop(`"${shell}" gave no answer in time`), ALIASES_TIMEOUT_MS)
    child.stdout.on('data', (chunk: Buffer) => {
      chunks.push(chunk)
      bytes += chunk.length
      if (bytes > ALIASES_OUTPUT_BYTES) stop(`"${shell}" printed too much`)
    })
    child.on('error', error => {
      clearTimeout(timer)
      reject(error)
    })
    child.on('close', status => {
      clearTimeout(timer)
      if (status === 0) resolve(Buffer.concat(chunks).toString('utf8'))
      else reject(new Error(`"${shell}" ended with status ${status}`))
    })
  })
}
