import {
  type AgentCliState,
  type AgentCliStatuses,
  unknownAgentCliStatuses,
} from '../../../shared/agent-links'
import { AGENT_KINDS, type AgentKind, agentNamed } from '../../../shared/agents'
import { runDetachedShell } from '../../login-shell/detached-shell'

const CLI_CHECK_TIMEOUT_MS = 6000
const OUTPUT_LIMIT = 64 * 1024

type RunShell = (shell: string, args: string[], timeoutMs: number) => Promise<string>

/**
 * Asks the person's login shell which agents it can start. What it lacks is looked for again in an interactive
 * one: many set their PATH in the files that only that one reads.
 */
export async function checkAgentClis(shell: string, run: RunShell = runShell): Promise<AgentCliStatuses> {
  const statuses = unknownAgentCliStatuses()
  Object.assign(statuses, await probe(run, shell, ['-l', '-c'], AGENT_KINDS))
  const notFound = AGENT_KINDS.filter(name => statuses[name] !== 'installed')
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
async function runShell(shell: string, args: string[], timeoutMs: number): Promise<string> {
  const { stdout } = await runDetachedShell(shell, args, { timeoutMs, maxOutputBytes: OUTPUT_LIMIT })
  return stdout
}

/** Reads a fixed answer for tests, such as "claude=installed,codex=missing". */
export function parseAgentCliFake(value: string): AgentCliStatuses {
  const statuses = unknownAgentCliStatuses()
  for (const piece of value.split(',')) {
    const [name, status] = piece.split('=').map(part => part.trim())
    const agent = agentNamed(name)
    if (agent && isState(status)) statuses[agent] = status
  }
  return statuses
}

const isState = (text: string | undefined): text is AgentCliState =>
  text === 'installed' || text === 'missing' || text === 'unknown'
