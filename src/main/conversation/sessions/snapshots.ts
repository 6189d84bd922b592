/*
 * Builds the answer a chat page gets for a session, from terminal state, transcript, unsent
 * messages and session data. `read` gives the whole snapshot, and `readChanges` cuts it down to
 * the turns a page doesn't hold yet. That rests on object identity: an unchanged turn stays the
 * same object between reads and so keeps its number, while a changed one is a new object with a
 * new number. The watch carries the turns from one read to the next.
 */
import { randomInt } from 'node:crypto'
import { can } from '../../../shared/agents'
import type { ChangedTurn, ConversationChanges } from '../../../shared/conversation/changes'
import { keepUnchanged } from '../../../shared/conversation/keep-unchanged'
import {
  type ConversationMeta,
  type ConversationSnapshot,
  MOST_TURNS,
} from '../../../shared/conversation/snapshot'
import { stripThreadBrief } from '../../../shared/conversation/thread-brief'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { askFolders } from '../../disk/answering'
import type { TranscriptReadResult } from '../../transcript/transcript-reading'
import type { ConversationDependencies } from '../dependencies'
import { AtFolders } from '../files/at-folders'
import { withWholeCall } from '../prompts/whole-call'
import type { UnsentMessages } from '../sending/unsent-messages'
import type { AgentTerminals } from './agent-terminals'
import type { Transcripts } from './transcripts'
import type { Watch, Watches } from './watches'

const DEFAULT_TURNS = 200
/** Of turns' texts in one answer: to write out and send more would keep the terminals waiting. */
const MOST_CHARACTERS = 500_000

/**
 * What can be told of a session even when its conversation can't be read.
 */
type Common = Omit<ConversationSnapshot, 'agent' | 'unavailable' | 'turns' | 'totalTurns' | 'truncated'>

/** Puts together what a chat shows of a session. */
export class Snapshots {
  private readonly atFolders = new AtFolders()
  /** Numbers for turns as they are: one that changed is another object. */
  private readonly turnIds = new WeakMap<ConversationTurn, number>()
  /** A phone's page may hold turns of an earlier run, which must not pass for others. */
  private lastTurnId = randomInt(2 ** 40)
  /** For turns that grew, how many of their parts an earlier state had already. */
  private readonly grownFrom = new WeakMap<ConversationTurn, NonNullable<ChangedTurn['after']>>()

  constructor(
    private readonly deps: Pick<
      ConversationDependencies,
      'session' | 'home' | 'markApiTurns' | 'hasAgentEnded' | 'isConversationLeft'
    >,
    private readonly agents: AgentTerminals,
    private readonly watches: Watches,
    private readonly unsent: UnsentMessages,
    private readonly transcripts: Transcripts,
  ) {}

  async read(sessionId: string, limit = DEFAULT_TURNS): Promise<ConversationSnapshot> {
    await askFolders()
    const watch = await this.agents.refresh(sessionId)
    const common = this.common(sessionId, watch)
    const agent = this.agents.agentOf(sessionId)
    const without = (unavailable: NonNullable<ConversationSnapshot['unavailable']>) => {
      return { ...common, agent, unavailable, turns: [], totalTurns: 0, truncated: false }
    }
    try {
      // An agent without a conversation id counts as not found; no agent at all means there is no
      // conversation.
      if (!this.transcripts.linked(sessionId)) return without(agent ? 'not-found' : 'no-conversation')
      const read = await this.transcripts.read(sessionId)
      if (!read) return without('not-found')
      const before = watch.turns
      // Fresh turns that equal the earlier ones are swapped for the earlier objects. Without this,
      // every read would give all turns new numbers and pages would fetch everything again.
      // Marking comes first, so a turn whose marks changed counts as changed.
      watch.turns = keepUnchanged(before, this.marked(sessionId, read))
      this.noteGrowth(before, watch.turns)
      // `common` listed the unsent messages before this call, so the answer below lists them anew;
      // otherwise a message could show both as a turn and as unsent.
      this.unsent.dropWritten(sessionId, watch.turns)
      // Folders are looked up on this machine's disk, so a remote session gets none.
      const atFolders =
        common.cwd === undefined || common.remoteHost !== undefined ? [] : await this.atFolders.of(common.cwd)
      // Keeps the count between 1 and `MOST_TURNS`: 0, -5 and NaN become 1, and 2.9 becomes 2.
      const count = Math.min(Math.max(Math.trunc(limit) || 1, 1), MOST_TURNS)
      return {
        ...common,
        ...(atFolders.length > 0 && { atFolders }),
        prompt: common.prompt && withWholeCall(common.prompt, watch.turns),
        unsent: this.shownUnsent(sessionId),
        meta: can(agent, 'workInBackground') ? withScreen(read.meta, watch) : read.meta,
        agent,
        turns: watch.turns.slice(-count),
        totalTurns: watch.turns.length,
        truncated: read.truncated,
      }
    } catch (error) {
      console.error('[conversation] read failed', sessionId, error)
      // A failed read becomes an ordinary answer, so the page still gets the name, prompt and
      // queue.
      return without('read-failed')
    } finally {
      this.watches.release(sessionId)
    }
  }

  /** As `read`, for a page that holds turns from earlier answers. */
  async readChanges(
    sessionId: string,
    limit: number | undefined,
    known: readonly number[],
  ): Promise<ConversationChanges> {
    const { turns, ...snapshot } = await this.read(sessionId, limit)
    const knownIds = new Set(known)
    const changed: ChangedTurn[] = []
    let length = 0
    // Goes from the oldest turn to the newest, so a page that lacks much fills up from the top.
    for (const turn of turns) {
      if (knownIds.has(this.idOf(turn))) continue
      const change = this.changeOf(turn, knownIds)
      length += textLength(change.turn)
      // The first change goes out whatever its length, or a page could never get past a huge turn.
      // With turns of 300,000, 150,000 and 100,000 characters the first two go now and the third
      // has to wait for the next request.
      if (changed.length > 0 && length > MOST_CHARACTERS) break
      changed.push(change)
    }
    // `turnIds` names all turns of the snapshot, including those held back. The page sees from it
    // which it still lacks, and asks again with the ids it has gained.
    return { ...snapshot, turnIds: turns.map(turn => this.idOf(turn)), changed }
  }

  private changeOf(turn: ConversationTurn, known: ReadonlySet<number>): ChangedTurn {
    const id = this.idOf(turn)
    const after = this.grownFrom.get(turn)
    // The short form helps only a page that holds exactly the state before this one. With an older
    // state or none, it gets the whole turn.
    if (!after || !known.has(after.id)) return { id, turn }
    // If a turn grew from 20 parts to 21, only the last one is sent, and `after` tells the page to
    // put it behind the first 20 parts of the turn it holds.
    return { id, turn: { ...turn, parts: turn.parts.slice(after.parts) }, after }
  }

  /**
   * Compares turns by their place in the list, and needs `now` to have gone through
   * `keepUnchanged`, since parts are compared by identity. If the very first part differs, as in
   * another conversation, the count is 0 and the turn is later sent with all its parts.
   */
  private noteGrowth(before: readonly ConversationTurn[], now: readonly ConversationTurn[]): void {
    for (const [index, turn] of now.entries()) {
      const earlier = before[index]
      if (!earlier || earlier === turn) continue
      const changedAt = turn.parts.findIndex((part, place) => part !== earlier.parts[place])
      // No differing part means the turn has nothing new, perhaps fewer parts than before, so all
      // of its parts count as already held.
      const parts = changedAt < 0 ? turn.parts.length : changedAt
      this.grownFrom.set(turn, { id: this.idOf(earlier), parts })
    }
  }

  private idOf(turn: ConversationTurn): number {
    const known = this.turnIds.get(turn)
    if (known !== undefined) return known
    // Counting up before use gives each new object a number not handed out before in this run. The
    // weak map lets the numbers go with their turns.
    this.turnIds.set(turn, ++this.lastTurnId)
    return this.lastTurnId
  }

  /** The turns with what their own records don't tell. */
  private marked(sessionId: string, { turns }: TranscriptReadResult): readonly ConversationTurn[] {
    return stripThreadBrief(this.deps.markApiTurns(sessionId, turns))
  }

  private shownUnsent(sessionId: string): Common['unsent'] {
    // Picks out these four fields, so anything else kept with an unsent message stays out of the
    // answer.
    return this.unsent.of(sessionId).map(({ id, text, reason, message }) => ({ id, text, reason, message }))
  }

  private common(sessionId: string, watch: Watch): Common {
    // An unknown session yields no fields at all. Those without a value are left out below rather
    // than set to undefined.
    const { name, remoteHost, cwd, cliSessionId, lostFrom } = this.deps.session(sessionId) ?? {}
    // The end of the agent outweighs what its screen last showed: such a session is neither
    // working nor asking anything.
    const hasEnded = this.deps.hasAgentEnded?.(sessionId) === true
    return {
      sessionId,
      ...(name && { sessionName: name }),
      ...(cliSessionId && { conversation: cliSessionId }),
      ...(remoteHost !== undefined && { remoteHost }),
      ...(cwd !== undefined && { cwd }),
      ...(lostFrom !== undefined && { lostFrom }),
      ...(remoteHost === undefined && { home: this.deps.home }),
      ...(hasEnded && { hasEnded }),
      ...(this.deps.isConversationLeft?.(sessionId) && { isLeft: true as const }),
      ...(this.agents.isAway(sessionId) && { isAway: true as const }),
      working: watch.working && !hasEnded,
      ...(watch.retries !== null && { retries: watch.retries }),
      prompt: hasEnded ? null : watch.prompt,
      suggestion: watch.suggestion,
      queued: watch.queue.map(({ id, text }) => ({ id, text })),
      unsent: this.shownUnsent(sessionId),
      revision: watch.revision,
      meta: null,
      terminalOpened: watch.terminalOpened,
    }
  }
}

/** About as long as the turn is when it is written out. */
function textLength({ parts }: ConversationTurn): number {
  // Counts the values alone, without field names and punctuation. A part with the values "text"
  // and "Hello" adds 9.
  const lengths = parts.flatMap(part => Object.values(part).map(value => String(value).length))
  return lengths.reduce((sum, length) => sum + length, 0)
}

/** Claude Code's screen knows of a new mode before the transcript does, and alone of what runs beside it. */
function withScreen(
  meta: TranscriptReadResult['meta'],
  { screenMode, background }: Watch,
): ConversationMeta | null {
  // With nothing from the screen, the transcript's word stands, even if it is null. Otherwise the
  // screen's mode is spread last and replaces the transcript's.
  if (!screenMode && !background) return meta
  return {
    ...(meta ?? { model: null, effort: null }),
    ...(screenMode && { mode: screenMode }),
    ...(background && { background }),
  }
}
