import { type ReactElement, useDeferredValue, useMemo, useRef, useState } from 'react'
import { can } from '../../../../shared/agents'
import { type ConversationSnapshot, MOST_TURNS } from '../../../../shared/conversation/snapshot'
import type { ChatThread } from '../../../../shared/conversation/threads'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import { firstPlace } from '../reading/held-turns'
import { useSteady } from '../steady'
import { TextButton } from '../text-button'
import { groupThreadsByTurn, type ThreadGroups, threadsForTurn } from '../threads/thread-groups'
import { ChatTurn, type ChatTurnProps } from './chat-turn'
import styles from './turns.module.css'

interface TurnsProps extends Pick<ChatTurnProps, 'foldWork' | 'onFork' | 'onOpenThread'> {
  snapshot: ConversationSnapshot
  working: boolean
  /** The agent waits for the person. */
  waiting: boolean
  /** More was said than is shown. */
  lacksNews: boolean
  /** The number of each answer; null unless the whole conversation is loaded. */
  answerNumbers: ReadonlyMap<ConversationTurn, number> | null
  onShowEarlier(): void
  threads: readonly ChatThread[]
  /** The turns are those of a thread, without its parent's. */
  isThread: boolean
  /** More can be read. */
  hasEarlier: boolean
  /** Only what the person wrote here. */
  onlyMine: boolean
  /** By their places among the loaded turns. */
  hiddenTurns: ReadonlySet<number>
  /** Those that answer another session. */
  apiReplies: ReadonlySet<number>
  hideOtherSessions: boolean
  /** The place of a turn that somebody was led to. */
  litTurn: number | null
  /** Drawing all of them at once takes long here, and the person wants to see the end. */
  endFirst: boolean
}

/** So many turns fill a phone's screen. */
const SCREENFUL = 8

/** A conversation from its first loaded turn to its last. */
export function Turns(all: TurnsProps) {
  const { snapshot, working, waiting, lacksNews, answerNumbers, threads, ...props } = all
  const { turns, agent, sessionId, sessionName } = snapshot
  const { hiddenTurns, apiReplies, hideOtherSessions, onlyMine } = props
  const groups = useThreadGroups(threads)
  const first = firstPlace(snapshot)
  const onFork = useSteady(props.onFork)
  const onOpenThread = useSteady(props.onOpenThread)
  const answerCount = useSteady((turn: ConversationTurn) => ({
    answerNumber: answerNumbers?.get(turn),
    answerTotal: answerNumbers?.size,
  }))!
  const canFork = can(agent, 'fork')
  // What stands above the end is drawn right afterwards.
  const hasDrawnEnd = useDeferredValue(true, false)
  const isWhole = hasDrawnEnd || !props.endFirst || props.litTurn !== null
  const firstDrawn = isWhole ? 0 : turns.length - SCREENFUL
  return (
    <>
      <EarlierNote {...props} snapshot={snapshot} />
      {inGroups(turns, first, (turn, index) => {
        const fromOtherSession = turn.via !== undefined || apiReplies.has(index)
        const isLeftOut = onlyMine
          ? turn.role !== 'user' || turn.via !== undefined
          : fromOtherSession && hideOtherSessions
        if (isLeftOut || hiddenTurns.has(index) || index < firstDrawn) return null
        const place = first + index
        return (
          <ChatTurn
            key={`${place} ${turn.ts}`}
            turn={turn}
            place={place}
            last={index === turns.length - 1}
            // Only the last turn can be at work: the others stay as they are.
            working={working && index === turns.length - 1}
            waiting={waiting && index === turns.length - 1}
            isCut={lacksNews && index === turns.length - 1}
            agent={agent ?? 'claude'}
            foldWork={props.foldWork}
            onFork={canFork ? onFork : undefined}
            threads={threadsForTurn(groups, turn.ts, place)}
            onOpenThread={onOpenThread}
            sessionId={sessionId}
            sessionName={sessionName}
            answerCount={answerCount}
            fromOtherSession={fromOtherSession}
            isLit={place === props.litTurn}
          />
        )
      })}
    </>
  )
}

/** The browser looks at every group when somebody scrolls, and at the turns of those in sight only. */
const GROUP_LENGTH = 20

function inGroups(
  turns: readonly ConversationTurn[],
  first: number,
  draw: (turn: ConversationTurn, index: number) => ReactElement | null,
): ReactElement[] {
  const groups = new Map<number, ReactElement[]>()
  for (const [index, turn] of turns.entries()) {
    const row = draw(turn, index)
    if (!row) continue
    // A group stays the same when earlier turns come.
    const number = Math.floor((first + index) / GROUP_LENGTH)
    const group = groups.get(number)
    if (group) group.push(row)
    else groups.set(number, [row])
  }
  return [...groups].map(([number, rows]) => (
    <div key={number} className={styles.group} data-turn-group>
      {rows}
    </div>
  ))
}

function useThreadGroups(threads: readonly ChatThread[]): ThreadGroups {
  const previous = useRef<ThreadGroups>([])
  const groups = useMemo(() => groupThreadsByTurn(threads, previous.current), [threads])
  previous.current = groups
  return groups
}

type EarlierNoteProps = Pick<TurnsProps, 'snapshot' | 'isThread' | 'hasEarlier' | 'onShowEarlier'>

function EarlierNote({ snapshot, isThread, hasEarlier, onShowEarlier }: EarlierNoteProps) {
  const { turns, totalTurns, truncated } = snapshot
  if (isThread) {
    return (
      hasEarlier && (
        <p className={styles.earlier}>
          <EarlierButton key={turns.length} onPress={onShowEarlier}>
            Show earlier replies
          </EarlierButton>
        </p>
      )
    )
  }
  if (hasEarlier) {
    return (
      <p className={styles.earlier}>
        Showing the last {turns.length} of {totalTurns} turns.{' '}
        {turns.length < MOST_TURNS && (
          <EarlierButton key={turns.length} onPress={onShowEarlier}>
            Show earlier
          </EarlierButton>
        )}
      </p>
    )
  }
  if (!truncated) return null
  return (
    <p className={styles.earlier}>
      Earlier turns are not shown — the conversation file is large. Scroll the terminal for them.
    </p>
  )
}

/** On a bad line, they may take a while to come. */
function EarlierButton({ onPress, children }: { onPress(): void; children: string }) {
  const [isPressed, setIsPressed] = useState(false)
  if (isPressed) return 'Loading…'
  const press = () => {
    setIsPressed(true)
    onPress()
  }
  return <TextButton onClick={press}>{children}</TextButton>
}
