import { setTimeout as sleep } from 'node:timers/promises'
import type { ChatSender, StopResult } from '../../../shared/conversation/chat-result'
import { opencodeAwaitsSecondEsc, opencodeBusyRow } from '../../agent-programs/screen/busy'
import { escapeLeavesVimMode } from '../../agent-programs/screen/status-rows'
import { ESCAPE } from '../../typing/keys'
import type { ConversationDependencies } from '../dependencies'
import { notRunning, reject } from '../rejections'
import type { AgentTerminals } from '../sessions/agent-terminals'
import type { Watches } from '../sessions/watches'

const SECOND_ESC_MS = 1000
const SECOND_ESC_POLL_MS = 50
/** Sooner, both would be taken for one key. */
const ESCAPES_APART_MS = 300

/** Ends the agent's turn with Esc, which does something else to an agent at rest. */
export class Stops {
  constructor(
    private readonly mirror: ConversationDependencies['mirror'],
    private readonly agents: AgentTerminals,
    private readonly watches: Watches,
  ) {}

  async stop(sessionId: string, sender?: ChatSender): Promise<StopResult> {
    try {
      return await this.agents.inLane(sessionId, () => this.stopNow(sessionId, sender))
    } finally {
      this.watches.release(sessionId)
    }
  }

  private async stopNow(sessionId: string, sender: ChatSender | undefined): Promise<StopResult> {
    if (!this.agents.isRunning(sessionId)) return notRunning()
    const { working } = await this.agents.refresh(sessionId, { force: true })
    if (!working) return reject('not_working', 'The agent is not working on a turn.')

    const awaitsSecond = this.secondEscape(sessionId)
    const problem = await this.agents.press(sessionId, ESCAPE, sender)
    if (problem) return problem
    if (awaitsSecond) await this.pressSecond(sessionId, awaitsSecond, sender)
    this.watches.bump(sessionId)
    return { status: 'stopped' }
  }

  /** Tells when a second Esc is due; null where the first one is enough. */
  private secondEscape(sessionId: string): (() => Promise<boolean>) | null {
    const rows = () => this.mirror.screen(sessionId)
    // OpenCode asks whether the first one was meant.
    if (opencodeBusyRow(rows()) !== null) {
      const pressedAt = Date.now()
      const isDue = () => opencodeAwaitsSecondEsc(rows(), Date.now() - pressedAt > ESCAPES_APART_MS)
      return opencodeAwaitsSecondEsc(rows()) ? null : async () => isDue()
    }
    if (!escapeLeavesVimMode(rows())) return null
    return async () =>
      !escapeLeavesVimMode(rows()) && (await this.agents.refresh(sessionId, { force: true })).working
  }

  private async pressSecond(
    sessionId: string,
    isDue: () => Promise<boolean>,
    sender: ChatSender | undefined,
  ): Promise<void> {
    for (
      const deadline = Date.now() + SECOND_ESC_MS;
      Date.now() < deadline;
      await sleep(SECOND_ESC_POLL_MS)
    ) {
      await this.mirror.flush(sessionId)
      if (!(await isDue())) continue
      await this.agents.press(sessionId, ESCAPE, sender)
      return
    }
  }
}
