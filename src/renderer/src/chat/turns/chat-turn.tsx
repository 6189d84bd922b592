/*
 * Draws one turn of a conversation as an article: a person's message through Message, an agent's
 * turn through Answer and its Foot. Answer splits the turn into segments of work and of answer
 * text, and works out whether the turn is still live or not read to its end. Foot holds back the
 * finish mark and the buttons until neither is so. ChatTurn is memoized by shallow comparison, so
 * a caller has to pass the same functions and arrays again for an unchanged turn.
 */
import { Bot, GitFork, Hammer } from 'lucide-react'
import { memo, useMemo } from 'react'
import { type AgentKind, agentName } from '../../../../shared/agents'
import { onlyInterruptMarker, userTurnWords } from '../../../../shared/conversation/own-words'
import { turnSegments } from '../../../../shared/conversation/part-kinds'
import type { ChatThread } from '../../../../shared/conversation/threads'
import type { ConversationTurn, TurnDone, TurnPart, TurnVia } from '../../../../shared/conversation/turns'
import { isLiveWorkTurn, workBlockStartsOpen } from '../../../../shared/conversation/work'
import { formatElapsed } from '../../../../shared/text/elapsed'
import { IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { FoldsIn } from '../activity/kept-folds'
import { WorkBlock } from '../activity/work-block'
import { inOrder } from '../markdown/in-order'
import { Markdown } from '../markdown/markdown'
import { ThreadChip } from '../threads/thread-chip'
import type { AnswerPlace } from './answer-copies'
import { CopyAnswer, CopyMine, keepKeyboard } from './copy-buttons'
import { clockTime, turnTime } from './times'
import styles from './turns.module.css'
import { UserParts } from './user-parts'
import { UserText } from './user-text'

export interface ChatTurnProps {
  turn: ConversationTurn
  /** Its place in the whole conversation. */
  place: number
  /** The conversation ends with it. */
  last: boolean
  /**
   * Counts only together with `last`: it is handed to isLiveWorkTurn with it.
   */
  working: boolean
  /** A question of the agent is on screen. */
  waiting: boolean
  /** More of it is still to be read. */
  isCut: boolean
  agent: AgentKind
  /**
   * Has a say only in whether a work block starts open.
   */
  foldWork: boolean
  /**
   * Without it, the foot has no reply button. A new function on each drawing would defeat the
   * memo.
   */
  onFork?(place: number, withOptions: boolean): void
  /**
   * The chip is drawn only when both the threads and onOpenThread are there.
   */
  threads?: readonly ChatThread[]
  onOpenThread?(childId: string): void
  sessionId: string
  sessionName?: string
  /** Which answer it is, and of how many. */
  answerCount(turn: ConversationTurn): Pick<AnswerPlace, 'answerNumber' | 'answerTotal'>
  /**
   * Changes only the look here; the words about the sender come from `turn.via`.
   */
  fromOtherSession: boolean
  /** Somebody was led here. */
  isLit: boolean
}

/** One message, or one turn of the agent. It is drawn again only when something of it changed. */
export const ChatTurn = memo(function ChatTurn(props: ChatTurnProps) {
  const { turn, place, last, fromOtherSession, isLit } = props
  return (
    <article
      className={classes(
        styles.turn,
        fromOtherSession && styles.fromElsewhere,
        isLit && styles.isLit,
        last && styles.isLast,
        onlyInterruptMarker(turn) && styles.isStop,
      )}
      data-turn={place}
      data-turn-role={turn.role}
      title={turn.role === 'user' ? turnTime(turn.ts) : undefined}
      aria-label={turn.role === 'user' ? saidBy(turn) : agentName(props.agent)}
    >
      <FoldsIn part={`${props.sessionId}/${place} ${turn.ts}`}>
        {turn.role === 'user' ? <Message {...props} /> : <Answer {...props} />}
      </FoldsIn>
    </article>
  )
})

/**
 * The spoken label of a message, such as "You, 09:05". An unreadable time is dropped along with
 * its comma.
 */
const saidBy = ({ via, ts }: ConversationTurn) =>
  [via ? viaWords(via) : 'You', turnTime(ts)].filter(Boolean).join(', ')

/**
 * The copy button takes the words that userTurnWords finds, not every part of the turn. A message
 * without such words, of pictures alone for instance, gets no button.
 */
function Message({ turn, last }: ChatTurnProps) {
  const words = userTurnWords(turn)
  return (
    <div className={styles.said}>
      {turn.via && <ApiMark via={turn.via} />}
      {turn.threadBrief && <ThreadBriefMark note={turn.threadBrief} />}
      <UserParts parts={turn.parts} last={last} beside={words.trim() !== '' && <CopyMine text={words} />} />
    </div>
  )
}

/**
 * A named sender goes before the client: with both, only `from` is told here, and ApiMark adds the
 * client in its title.
 */
function viaWords({ from, client }: TurnVia): string {
  if (from) return `From ${from}`
  return client === 'autocron' ? 'From Autocron' : 'Sent through the Control API'
}

function ApiMark({ via }: { via: TurnVia }) {
  const words = viaWords(via)
  return (
    <span className={styles.via} title={via.client ? `${words} · ${via.client}` : words}>
      <Bot size={14} />
      {words}
    </span>
  )
}

const ThreadBriefMark = ({ note }: { note: string }) => (
  <span className={styles.brief} title={note}>
    <Hammer size={14} />
    Sent with the work-session note
  </span>
)

/**
 * Draws the segments in their order, then the foot, the recap and the threads. Work and answers
 * may take turns, so the last segment has a part of its own: only there can a block be live.
 */
function Answer(props: ChatTurnProps) {
  const { turn, last, working, waiting, isCut, agent, foldWork, threads, onOpenThread } = props
  // Kept while the parts are the same array, as `working` or `waiting` may change without them.
  const segments = useMemo(() => turnSegments(turn.parts), [turn.parts])
  // A question on screen keeps the turn live even when the agent isn't reported as working.
  const isLive = isLiveWorkTurn(turn, last, working || waiting)
  // The same test with another condition: the last turn also counts as unfinished while more of it
  // is to be read.
  const isUnread = isLiveWorkTurn(turn, last, isCut)
  return (
    <>
      {segments.map(({ kind, start, parts }) => {
        if (kind === 'answer') {
          return (
            <div key={start} className={styles.answer} data-answer>
              {inOrder(parts, part => (
                <Markdown text={(part as { text: string }).text} />
              ))}
            </div>
          )
        }
        // With work, answer, work in a live turn, only the third segment is live. When an answer
        // stands last, no block is, though the turn still is and the foot stays unsettled.
        const block = {
          live: isLive && start === segments.at(-1)!.start,
          last: start === segments.at(-1)!.start,
        }
        // The question belongs to the block that is live; earlier ones in the same turn don't
        // wait.
        const isWaiting = block.live && waiting
        return (
          <FoldsIn key={start} part={start}>
            <WorkBlock
              parts={parts}
              live={block.live}
              waiting={isWaiting}
              startsOpen={workBlockStartsOpen({ ...block, waiting: isWaiting }, turn.parts, foldWork)}
              startTs={turn.ts}
              endTs={isUnread ? undefined : turn.end_ts}
            />
            {inOrder(toldIn(parts), words => (
              <div className={classes(styles.said, styles.told)}>
                <UserText text={words} />
              </div>
            ))}
          </FoldsIn>
        )
      })}
      <Foot {...props} agentName={agentName(agent)} isSettled={!isLive && !isUnread} />
      {turn.recap && (
        <p className={styles.recap}>
          <span>※ recap</span>
          {turn.recap}
        </p>
      )}
      {threads && onOpenThread && <ThreadChip threads={threads} onOpen={onOpenThread} />}
    </>
  )
}

/**
 * Words that are kept on a tool part. They are drawn as bubbles below the work block, so that they
 * can be read while it is folded.
 */
const toldIn = (parts: readonly TurnPart[]) =>
  parts.flatMap(part => (part.kind === 'tool' && part.told ? part.told : []))

/**
 * Here agentName is the finished name, and inside Foot it hides the imported function of the same
 * name.
 */
interface FootProps extends ChatTurnProps {
  agentName: string
  /** Nothing more comes. */
  isSettled: boolean
}

function Foot({ turn, place, agentName, isSettled, onFork, ...props }: FootProps) {
  // Only the answer segments are copied, without the work between them. A blank line joins them,
  // so that Markdown keeps them as separate paragraphs. A turn of work alone gives an empty string
  // and therefore no buttons.
  const answer = useMemo(() => {
    const answers = turnSegments(turn.parts).filter(({ kind }) => kind === 'answer')
    return answers.flatMap(({ parts }) => parts.map(part => (part as { text: string }).text)).join('\n\n')
  }, [turn.parts])
  const { sessionId, sessionName, answerCount } = props
  // A turn without an end time is dated by its start, both in the title and in what is copied.
  const at = turn.end_ts ?? turn.ts
  return (
    <footer className={styles.foot} data-find-skips>
      <span>
        <span title={turnTime(at)}>{agentName}</span>
        {isSettled && turn.done && <FinishMark done={turn.done} />}
      </span>
      {isSettled && answer !== '' && (
        <>
          <CopyAnswer
            markdown={answer}
            placeOf={() => ({ sessionId, sessionName, at, ...answerCount(turn) })}
          />
          {onFork && (
            <IconButton
              size="small"
              title="Reply in thread (Shift+click for options)"
              aria-label="Reply in thread"
              onMouseDown={keepKeyboard}
              onClick={event => onFork(place, event.shiftKey)}
            >
              <GitFork size={14} />
            </IconButton>
          )}
        </>
      )}
    </footer>
  )
}

/**
 * `started` means that `at` is when the last answer began, so both the label and the title say so
 * instead of "done".
 */
function FinishMark({ done: { at, ms, started } }: { done: TurnDone }) {
  const date = new Date(at).toLocaleString()
  // As the work above it, which would say a second more.
  const seconds = ms !== undefined && Math.round(ms / 1000)
  const note = started ? ' — when the last answer started (the agent records no end time)' : ''
  return (
    <>
      {' · '}
      <span title={date + note}>
        {seconds !== false && `Took ${formatElapsed(seconds * 1000)} · `}
        {started ? 'last answer' : 'done'} {clockTime(at)}
      </span>
    </>
  )
}
