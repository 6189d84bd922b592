/** One entry of the chat's command menu. */
export interface ChatCommand {
  /** Without the leading "/" or "$"; empty for a notice. */
  name: string
  /** One line, possibly empty. */
  description: string
  /** "notice" marks a row that only carries a sentence. */
  source: 'skill' | 'project' | 'command' | 'builtin' | 'notice'
  /**
   * The command works in the agent's own terminal screen, whatever follows it ("always") or only when nothing
   * does ("bare": alone it opens a picker, with an argument it just takes effect).
   */
  terminal?: 'always' | 'bare'
  /** What the person types before the name; absent means "/". */
  trigger?: '$'
  /** How often the agent has run it. */
  uses?: number
}

const TYPED_COMMAND = /^\/([\w:.-]+)(?:\s+(\S[\s\S]*))?$/

/** The command, without what follows it, when a sent text needs the agent's own terminal screen. */
export function terminalCommand(text: string, commands: readonly ChatCommand[]): string | null {
  const [, name, rest] = TYPED_COMMAND.exec(text.trim()) ?? []
  const command = commands.find(known => known.trigger !== '$' && known.name === name)
  if (!name || !command?.terminal) return null
  return command.terminal === 'always' || rest === undefined ? `/${name}` : null
}
