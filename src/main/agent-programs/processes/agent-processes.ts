import { nameOf } from '../../../shared/commands/agent-command'
import type { CommandAgent } from '../../../shared/commands/agent-flags'

const NATIVE_CODEX = /^codex(?:-(?:aarch64|x86_64|arm64)[A-Za-z0-9_-]*)?$/
/** It starts itself anew by its file's name, for instance when the person changes its renderer. */
const NATIVE_CLAUDE = /^claude(?:\.exe)?$/
const INTERPRETER = /^(?:node|nodejs)$/
/** With these the interpreter runs something other than a script file. */
const INTERPRETER_RUNS_NO_SCRIPT = /^(?:-[epcr]|--(?:eval|print|check|require|import)(?:=|$))/

/** Which of the words starts an agent: its own program, or its script after the interpreter. */
export function agentExecutable(words: readonly string[]): { kind: CommandAgent; index: number } | null {
  const name = nameOf(words[0] ?? '').replace(/^-/, '')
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

export interface RunningProcess {
  pid: number
  startedAt: number
}
