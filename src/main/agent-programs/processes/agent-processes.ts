import { nameOf } from '../../../shared/commands/agent-command'
import type { CommandAgent } from '../../../shared/commands/agent-flags'
import { type AgentProcessRow, readProcessesInFront, splitWords } from './process-table'

const NATIVE_CODEX = /^codex(?:-(?:aarch64|x86_64|arm64)[A-Za-z0-9_-]*)?$/
/** It starts itself anew by its file's name, for instance when the person changes its renderer. */
const NATIVE_CLAUDE = /^claude(?:\.exe)?$/
const INTERPRETER = /^(?:node|nodejs)$/
/** With these the interpreter runs something other than a script file. */
const INTERPRETER_RUNS_NO_SCRIPT = /^(?:-[epcr]|--(?:eval|print|check|require|import)(?:=|$))/

/** Which of the words starts an agent: its own program, or its script after the interpreter. */
export function agentExecutable(
  words: readonly string[],
  command = words[0] ?? '',
): { kind: CommandAgent; index: number } | null {
  const name = nameOf(command).replace(/^-/, '')
  if (NATIVE_CODEX.test(name)) return { kind: 'codex', index: 0 }
  if (NATIVE_CLAUDE.test(name)) return { kind: 'claude', index: 0 }
  if (!INTERPRETER.test(name)) return null

  for (let index = 1; index < words.length; index++) {
    const word = words[index]!
    if (INTERPRETER_RUNS_NO_SCRIPT.test(word)) return null
    if (word.startsWith('-')) continue
    const script = nameOf(word)
    if (script === 'codex' || script === 'codex.js') return { kind: 'codex', index }
    if (script === 'claude' || script === 'claude.js' || word.endsWith('/@anthropic-ai/claude-code/cli.js')) {
      return { kind: 'claude', index }
    }
    return null
  }
  return null
}

export function classifyAgentProcess(row: AgentProcessRow): CommandAgent | null {
  return agentExecutable(splitWords(row.argv), row.command)?.kind ?? null
}

/**
 * The process that stands for what runs in front of a terminal's shell: the agent of the foreground group, its
 * own program before an interpreter that merely started it; without an agent the group's leader, which at the
 * prompt is the shell itself.
 */
export function selectForegroundAgentProcess(
  rows: readonly AgentProcessRow[],
  shellPid: number,
): AgentProcessRow | null {
  const shell = rows.find(row => row.pid === shellPid)
  if (!shell || shell.tpgid <= 0) return null
  const group = rows.filter(row => row.pgid === shell.tpgid)
  const agents = group.filter(row => classifyAgentProcess(row) !== null)
  return (
    agents.find(row => !INTERPRETER.test(nameOf(row.command))) ??
    agents[0] ??
    group.find(row => row.pid === shell.tpgid) ??
    null
  )
}

export interface RunningProcess {
  pid: number
  startedAt: number
}

/** The Codex in front of that shell. */
export async function findCodexProcess(shellPid: number): Promise<RunningProcess | null> {
  const rows = await readProcessesInFront([shellPid])
  const row = rows && selectForegroundAgentProcess(rows, shellPid)
  if (!row || classifyAgentProcess(row) !== 'codex') return null
  return { pid: row.pid, startedAt: row.startedAt }
}
