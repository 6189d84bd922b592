/*
 * Presses Esc for an agent that works, a second time where its screen calls for that, and then
 * watches whether the work ends. The check and the keys run inside the session's lane, the wait
 * for the outcome only after it. Screen rows come from the mirror, whether the agent works from a
 * refresh of its terminal. What stands in the way of a stop is returned as a result with a reason.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { ChatSender, StopResult } from '../../../shared/conversation/chat-result'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { namesStopKey, opencodeAwaitsSecondEsc, opencodeBusyRow } from '../../agent-programs/screen/busy'
import { escapeLeavesVimMode } from '../../agent-programs/screen/status-rows'
import { ESCAPE } from '../../typing/keys'
import type { ConversationDependencies } from '../dependencies'
import { notRunning, reject } from '../rejections'
import type { AgentTerminals } from '../sessions/agent-terminals'
import type { Transcripts } from '../sessions/transcripts'
import type { Watches } from '../sessions/watches'

const SECOND_ESC_MS = 1000
const SECOND_ESC_POLL_MS = 50
/** Sooner, both would be taken for one key. */
const ESCAPES_APART_MS = 300
/** An agent that works for so long after its Esc hasn't heeded it. */
const STOPPED_MS = 2000
const STOPPED_POLL_MS = 100

/** Ends the agent's turn with Esc, which does something else to an agent at rest. */
export class Stops {
  constructor(
    private readonly deps: Pick<ConversationDependencies, 'mirror' | 'reachesHost' | 'pace'>,
    private readonly agents: AgentTerminals,
    private readonly watches: Watches,
    private readonly transcripts: Transcripts,
  ) {}

  async stop(sessionId: string, sender?: ChatSender): Promise<StopResult> {
    try {
      // Counted before the lane is entered, so a message that comes in while the stop waits there
      // is seen as new.
      const before = messagesIn(this.watches.of(sessionId).turns)
      const result = await this.agents.inLane(sessionId, () => this.stopNow(sessionId, sender))
      if (result.status !== 'stopped' || (await this.hasStopped(sessionId))) return result
      // It may have gone on with the next message.
      const now = await this.transcripts.read(sessionId)
      // With 3 user messages before and 4 now, the work still seen may belong to the fourth, so
      // the stop stands. Only an equal count means that the same turn goes on.
      if (!now || messagesIn(now.turns) !== before) return result
      return reject('not_stopped', 'The agent is still working. Stop it in its terminal.')
    } finally {
      this.watches.release(sessionId)
    }
  }

  private async stopNow(sessionId: string, sender: ChatSender | undefined): Promise<StopResult> {
    if (!this.agents.isRunning(sessionId)) return notRunning()
    const { working } = await this.agents.refresh(sessionId, { force: true })
    if (!working) return reject('not_working', 'The agent is not working on a turn.')

    // This must come before the key: it judges by the screen that the first Esc will meet, and its
    // clock starts here.
    const awaitsSecond = this.secondEscape(sessionId)
    const problem = await this.agents.press(sessionId, ESCAPE, sender)
    if (problem) return problem
    if (awaitsSecond) await this.pressSecond(sessionId, awaitsSecond, sender)
    this.watches.bump(sessionId)
    return { status: 'stopped' }
  }

  private async hasStopped(sessionId: string): Promise<boolean> {
    const { reachesHost, pace = 1 } = this.deps
    // Only a plain false ends the wait. Without `reachesHost` the value is undefined, and the
    // polling below decides.
    if ((await reachesHost?.(sessionId)) === false) return true
    // At a pace of 1 this looks about 20 times, 100 ms apart. The pace stretches both spans, so
    // the number of looks stays about the same.
    for (const end = Date.now() + STOPPED_MS * pace; Date.now() < end; await sleep(STOPPED_POLL_MS * pace)) {
      if (!(await this.agents.refresh(sessionId)).working) return true
    }
    return false
  }

  /** Tells when a second Esc is due; null where the first one is enough. */
  private secondEscape(sessionId: string): (() => Promise<boolean>) | null {
    const rows = () => this.deps.mirror.screen(sessionId)
    // OpenCode asks whether the first one was meant.
    if (opencodeBusyRow(rows()) !== null) {
      const pressedAt = Date.now()
      const isDue = () => opencodeAwaitsSecondEsc(rows(), Date.now() - pressedAt > ESCAPES_APART_MS)
      // If the screen already asks for the second Esc, the one that `stopNow` presses is it, and
      // another would be one too many.
      return opencodeAwaitsSecondEsc(rows()) ? null : async () => isDue()
    }
    const isMode = escapeLeavesVimMode(rows())
    // With no vim mode and no stop key on the screen, a second Esc falls due only once the stop
    // key shows up.
    if (!isMode && namesStopKey(rows())) return null
    return async () =>
      !escapeLeavesVimMode(rows()) &&
      (isMode || namesStopKey(rows())) &&
      (await this.agents.refresh(sessionId, { force: true })).working
  }

  private async pressSecond(
    sessionId: string,
    isDue: () => Promise<boolean>,
    sender: ChatSender | undefined,
  ): Promise<void> {
    // `continue` still runs the sleep in the loop's head, so looks are 50 ms apart. At most one
    // more Esc is pressed, and after a second none.
    for (
      const deadline = Date.now() + SECOND_ESC_MS;
      Date.now() < deadline;
      await sleep(SECOND_ESC_POLL_MS)
    ) {
      await this.deps.mirror.flush(sessionId)
      if (!(await isDue())) continue
      await this.agents.press(sessionId, ESCAPE, sender)
      return
    }
  }
}

/** Together with what agents note of a stop. */
const messagesIn = (turns: readonly ConversationTurn[]) => turns.filter(({ role }) => role === 'user').length
