import { setTimeout as sleep } from 'node:timers/promises'
import { isPrompt } from '../../shared/commands/prompt'
import type { ConversationLink } from '../../shared/records/workspaces'
import type { FrontProgram } from '../agent-programs/front-programs'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { CodexCaptures } from './codex/captures'
import type { ConversationLinks } from './conversation-links'

const LOOK_MS = 1000
/** The prompt may still be the one that the command was typed at. */
const PROMPT_LOOKS = 3
/** What a command does before it starts the agent may take this many looks. */
const MAX_LOOKS = 120

export interface ExpectedAgentsDependencies {
  links: Pick<ConversationLinks, 'linkOf' | 'relink'>
  captures: Pick<CodexCaptures, 'stopCodexCapture'>
  /** Null when it can't be told. */
  frontProgram(terminalId: string): Promise<FrontProgram | null>
  screens(): Pick<TerminalMirror, 'inputLine' | 'bracketedPaste'>
}

/** What is known of a session before its agent has come, which may never happen: it may not be installed. */
export class ExpectedAgents {
  /** By terminal, the latest start, and what the session was linked to before all that are awaited there. */
  private readonly awaited = new Map<string, { before: ConversationLink }>()

  constructor(private readonly deps: ExpectedAgentsDependencies) {}

  /** An agent is being started. What `note` notes of it is taken back if the shell returns without it. */
  expect<Noted>(terminalId: string, note: () => Noted): Noted {
    const { links } = this.deps
    const start = { before: this.awaited.get(terminalId)?.before ?? links.linkOf(terminalId) }
    const noted = note()
    this.awaited.set(terminalId, start)
    const { cliSessionId } = links.linkOf(terminalId)
    const follow = async () => {
      const hasCome = await this.hasCome(terminalId)
      if (this.awaited.get(terminalId) !== start) return
      this.awaited.delete(terminalId)
      if (hasCome) return
      this.deps.captures.stopCodexCapture(terminalId)
      // Somebody may have chosen another conversation meanwhile.
      if (links.linkOf(terminalId).cliSessionId === cliSessionId) links.relink(terminalId, start.before)
    }
    follow().catch(error => console.error('[cli-session] the link before could not be kept:', error))
    return noted
  }

  private async hasCome(terminalId: string): Promise<boolean> {
    let promptLooks = 0
    for (let look = 0; look < MAX_LOOKS && promptLooks < PROMPT_LOOKS; look++) {
      await sleep(LOOK_MS, undefined, { ref: false })
      const front = await this.deps.frontProgram(terminalId)
      if (front?.reader === 'other') promptLooks = 0
      else if (front?.reader !== 'shell') return true
      else if (this.showsPrompt(terminalId)) promptLooks++
    }
    return promptLooks < PROMPT_LOOKS
  }

  /** Before, the shell may still read its start files. */
  private showsPrompt(terminalId: string): boolean {
    const screens = this.deps.screens()
    return isPrompt(screens.inputLine(terminalId).before, screens.bracketedPaste(terminalId))
  }
}
