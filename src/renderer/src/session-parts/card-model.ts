import type { AgentKind } from '../../../shared/agents'
import type { BoardState } from '../../../shared/organisation/board'
import { agentOfCommand } from '../../../shared/records/builtin-templates'
import type { SessionEntry } from '../../../shared/records/lists'
import type { TerminalSession } from '../../../shared/records/workspaces'
import type { SessionPeek } from '../../../shared/session-peek'
import type { SessionScreenStatus } from '../../../shared/session-screen-status'
import { formatAgo } from '../../../shared/text/ago'

/** What the card of one session shows. */
export interface BoardCardModel {
  id: string
  name: string
  state: BoardState
  /** The question that the session waits with, the error that ended its last turn, or the last line of its screen. */
  line: string
  lineKind: 'question' | 'error' | 'line'
  /** Since it last printed something. */
  ago: string
  agent: AgentKind | null
  templateId?: string
  /** How many of the sessions below it have nothing left to do. */
  sub: { finished: number; total: number } | null
  /** Who leads its lane. */
  leadName: string | null
  tags: readonly string[]
  workspaceName: string
  remoteHost?: string
  remoteCwd?: string
}

export type BoardCards = ReadonlyMap<string, BoardCardModel>

interface CardFacts extends Pick<BoardCardModel, 'sub' | 'leadName'> {
  status: SessionScreenStatus | undefined
  peek: SessionPeek | undefined
  now: number
}

export function cardModelOf({ session, workspace }: SessionEntry, facts: CardFacts): BoardCardModel {
  const { status, peek, now, sub, leadName } = facts
  const { id, name, templateId, tags = [], remote } = session
  return {
    id,
    name,
    state: status?.state ?? 'idle',
    ...lineOf(status, peek),
    ago: formatAgo(peek?.lastOutputAt, now),
    agent: agentOf(session),
    templateId,
    sub,
    leadName,
    tags,
    workspaceName: workspace.name,
    remoteHost: remote?.host,
    remoteCwd: remote?.cwd,
  }
}

function lineOf(
  status: SessionScreenStatus | undefined,
  peek: SessionPeek | undefined,
): Pick<BoardCardModel, 'line' | 'lineKind'> {
  if (status?.state === 'waiting' && status.question) return { line: status.question, lineKind: 'question' }
  if (status?.state === 'error' && status.error) return { line: status.error, lineKind: 'error' }
  return { line: peek?.lastLine ?? '', lineKind: 'line' }
}

/** Who works in the session, else who its command starts. */
function agentOf({ cliToolName, cliCommand, initialCommand, remote }: TerminalSession): AgentKind | null {
  return (
    cliToolName ??
    remote?.conversation?.agent ??
    agentOfCommand(cliCommand || initialCommand || remote?.command)
  )
}

/** The cards of before stand in for those that say the same: only what changed is drawn again. */
export function keepSameCards(previous: BoardCards, next: readonly BoardCardModel[]): BoardCards {
  return new Map(
    next.map(card => {
      const held = previous.get(card.id)
      return [card.id, held && JSON.stringify(held) === JSON.stringify(card) ? held : card]
    }),
  )
}
