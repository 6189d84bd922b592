import { spawn } from 'node:child_process'
import type { AgentCliState, AgentCliStatuses } from '../../../shared/agent-links'
import type { AgentKind } from '../../../shared/agents'

/** The commands of the agents, which are also the names that Orvane knows them by. */
const AGENT_CLIS: readonly AgentKind[] = ['claude', 'codex', 'agy', 'opencode']
const CLI_CHECK_TIMEOUT_MS = 6000
const OUTPUT_LIMIT = 64 * 1024

type RunShell = (shell: string, args: string[], timeoutMs: number) => Promise<string>

export const unknownAgentCliStatuses = (): AgentCliStatuses => ({
  claude: 'unknown',
  codex: 'unknown',
  agy: 'unknown',
  opencode: 'unknown',
})

/**
 * Asks the person's login shell which agents it can start. What it lacks is looked for again in an interactive
 * one: many set their PATH in the files that only that one reads.
 */
export async function checkAgentClis(shell: string, run: RunShell = runShell): Promise<AgentCliStatuses> {
  const statuses = unknownAgentCliStatuses()
  Object.assign(statuses, await probe(run, shell, ['-l', '-c'], AGENT_CLIS))
  const notFound = AGENT_CLIS.filter(name => statuses[name] !== 'installed')
  if (notFound.length === 0) return statuses

  const again = await probe(run, shell, ['-i', '-l', '-c'], notFound)
  for (const name of notFound) {
    const isMissing = again[name] === 'missing' && statuses[name] === 'missing'
    if (again[name] === 'installed') statuses[name] = 'installed'
    else statuses[name] = isMissing ? 'missing' : 'unknown'
  }
  return statuses
}

/** No answer at all when the shell fails. */
async function probe(
  run: RunShell,
  shell: string,
  args: string[],
  names: readonly AgentKind[],
): Promise<Partial<AgentCliStatuses>> {
  const script = names
    .map(name => `command -v ${name} >/dev/null 2>&1 && echo ORVA_FOUND_${name} || echo ORVA_MISSING_${name}`)
    .join('; ')
  try {
    return parseProbe(await run(shell, [...args, script], CLI_CHECK_TIMEOUT_MS), names)
  } catch {
    return {}
  }
}

function parseProbe(output: string, names: readonly AgentKind[]): Partial<AgentCliStatuses> {
  const found: Partial<AgentCliStatuses> = {}
  for (const name of names) {
    if (output.includes(`ORVA_FOUND_${name}`)) found[name] = 'installed'
    else if (output.includes(`ORVA_MISSING_${name}`)) found[name] = 'missing'
  }
  return found
}

/** Answers what the shell printed, however it ended. */
function runShell(shell: string, args: string[], timeoutMs: number): Promise<string> {
  return new Promise((resolve, reject) => {
    // In a session of its own: an interactive shell would otherwise take over the terminal that Orvane runs in.
    const child = spawn(shell, args, { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
    let output = ''
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => {
      if (output.length < OUTPUT_LIMIT) output += chunk
    })
    const timer = setTimeout(() => {
      reject(new Error('shell check timed out'))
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
    child.once('close', () => {
      clearTimeout(timer)
      resolve(output)
    })
  })
}

/** Reads a fixed answer for tests, such as "claude=installed,codex=missing". */
export function parseAgentCliFake(value: string): AgentCliStatuses {
  const statuses = unknownAgentCliStatuses()
  for (const piece of value.split(',')) {
    const [name, status] = piece.split('=').map(part => part.trim())
    if (isAgentCli(name) && isState(status)) statuses[name] = status
  }
  return statuses
}

const isAgentCli = (name: string | undefined): name is AgentKind => AGENT_CLIS.some(cli => cli === name)
const isState = (text: string | undefined): text is AgentCliState =>
  text === 'installed' || text === 'missing' || text === 'unknown'
