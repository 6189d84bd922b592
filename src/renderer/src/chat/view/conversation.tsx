/*
 * Puts together what a chat shows, from top to bottom: the turns or a note in their place, the
 * messages on their way, the queue, and lines about the agent's state. Conversation keeps no state
 * of its own: `chat` brings what was read and what is being sent, `view` the settings and the way
 * to the terminal. MainContent chooses between the notes and the turns, and draws nothing when the
 * first message already stands below it. Until there is a snapshot, a reading note takes its place
 * and the queue is left out.
 */
import type { Ref } from 'react'
import { hasEndedTurn } from '../../../../shared/conversation/work'
import { classes } from '../../ui/classes'
import { Spinner } from '../../ui/measures'
import { AskedAt, Elapsed } from '../activity/elapsed'
import type { Join } from '../composer/drafts'
import { sendKeyName } from '../composer/keys'
import { QueuedMessages, type QueueHandle } from '../queue/queued-messages'
import { TextButton } from '../text-button'
import { NoReplies, ThreadStarting } from '../threads/thread-beginning'
import { Turns } from '../turns/turns'
import type { ChatViewProps } from './chat-props'
import styles from './chat-view.module.css'
import { FirstMessageNote, LostNote, ReadingNote, UnavailableNote } from './notes'
import { SentMessages } from './sent-messages'
import { isBehindQueue, type SentMessage } from './sent-store'
import type { Chat } from './use-chat'

/**
 * The picked props go on to Turns untouched, inside the rest objects of both components, so their
 * types follow those of Turns.
 */
interface ConversationProps
  extends Pick<Parameters<typeof Turns>[0], 'onFork' | 'threads' | 'onOpenThread' | 'litTurn' | 'endFirst'> {
  chat: Chat
  view: ChatViewProps
  queue: Ref<QueueHandle>
  onlyMine: boolean
  isBoxEmpty: boolean
  onShowEarlier(): void
  onBeforeEdit(): void
  onEdit(text: string, fromSession: string, join?: Join): void
}

/** All that was said, and what is about to be. */
export function Conversation({
  chat,
  view,
  queue,
  isBoxEmpty,
  onBeforeEdit,
  onEdit,
  ...turns
}: ConversationProps) {
  const { snapshot, sending, agentName } = chat
  const { preferences = {}, touch = false, readOnly = false, inPanel = false } = view
  const last = chat.turns.at(-1)
  // The time of the person's latest turn, not of the latest turn: answers that came after it don't
  // move it. Null when no user turn is loaded, or when that turn has no time.
  const askedAt = chat.turns.findLast(({ role }) => role === 'user')?.ts ?? null
  // Changes only the look of the working line. Whether that line is there depends on
  // `chat.working` alone.
  const hasEnded = chat.isTakenBack || (last !== undefined && hasEndedTurn(last))
  // Without a snapshot, `snapshot?.prompt` is undefined rather than null, so no key is offered
  // before the first reading. An open prompt or words in the box turn it off too.
  const canSend = !readOnly && isBoxEmpty && snapshot?.prompt === null
  // The list above the queue takes what fails this test and the list inside it what passes, so a
  // waiting message is drawn exactly once. Without a snapshot nothing passes, which matters
  // because the queue isn't drawn then.
  const isForQueue = (message: SentMessage) => snapshot !== null && isBehindQueue(message, snapshot.queued)
  const sentProps = { now: sending.now, isOld: chat.isOld, touch }
  return (
    <AskedAt value={chat.isOld ? null : askedAt}>
      {view.lead}
      <MainContent chat={chat} view={view} {...turns} />
      <SentMessages messages={sending.waiting.filter(message => !isForQueue(message))} {...sentProps} />
      {snapshot && (
        <QueuedMessages
          ref={queue}
          sessionId={view.sessionId}
          transport={sending.queue}
          queued={snapshot.queued}
          unsent={snapshot.unsent}
          agentName={agentName}
          isAtTurn={chat.working || chat.waiting}
          mayBeGone={chat.lacksNews}
          onBeforeEdit={onBeforeEdit}
          onEdit={onEdit}
          onChanged={chat.refresh}
          sendNowKey={canSend ? sendKeyName(preferences, touch) : null}
        >
          <SentMessages messages={sending.waiting.filter(isForQueue)} {...sentProps} />
        </QueuedMessages>
      )}
      {snapshot?.hasEnded && chat.turns.length > 0 && (
        <p className={styles.ended} role="status">
          {agentName} has ended.{' '}
          <TextButton onClick={() => view.onOpenTerminal()}>Open the terminal</TextButton> to go on.
        </p>
      )}
      {snapshot?.isLeft && (
        <p className={styles.ended} role="status">
          {agentName} has begun another conversation, and this version doesn't tell which. Turn on its hooks
          in the settings, or update it, and the chat follows.
        </p>
      )}
      {chat.lacksNews && (
        <div className={`${styles.working} ${styles.late}`} role="status">
          <Spinner label="Reading" />
          Reading the conversation…
        </div>
      )}
      {chat.working && (
        <div className={classes(styles.working, hasEnded && styles.hasEnded)} role="status">
          <Spinner label="Working" />
          <span>
            {snapshot?.retries
              ? `${agentName} is trying again: ${snapshot.retries}`
              : `${agentName} is working…`}
            {/* It would be read out each second. */}
            <span aria-hidden>
              <Elapsed />
            </span>
          </span>
          {!touch && !readOnly && !inPanel && <small>Esc stops</small>}
        </div>
      )}
    </AskedAt>
  )
}

/**
 * Leaves out just what Conversation takes for itself. A prop that is newly taken out there must be
 * left out here too, or the spread no longer satisfies this type.
 */
type MainContentProps = Omit<ConversationProps, 'queue' | 'isBoxEmpty' | 'onBeforeEdit' | 'onEdit'>

function MainContent({ chat, view, onShowEarlier, ...turns }: MainContentProps) {
  const { snapshot, hasEarlier, sending } = chat
  const { embedded = false, forkedAt, preferences } = view
  // Calls with no arguments, so that the click event of a button isn't handed on as one.
  const openTerminal = () => view.onOpenTerminal()
  // Comes first, since every later choice reads the snapshot.
  if (!snapshot) return <ReadingNote isOffline={view.isOffline} />
  const { unavailable, agent, lostFrom, home } = snapshot
  // A failed read isn't a thread that is starting: it falls through all the choices below to
  // UnavailableNote, also when embedded.
  if (embedded && unavailable && unavailable !== 'read-failed') {
    return <ThreadStarting hasEarlier={hasEarlier} onShowEarlier={onShowEarlier} />
  }
  if (embedded && !unavailable && chat.turns.length === 0) {
    return <NoReplies hasEarlier={hasEarlier} onShowEarlier={onShowEarlier} />
  }
  // A file that wasn't found counts as new only while there is an agent; with `agent` null it ends
  // at UnavailableNote. For other reasons this is false, and without a reason it is true when
  // there are no turns.
  const isNew = unavailable === 'not-found' ? agent !== null : !unavailable && chat.turns.length === 0
  // Messages in `snapshot.unsent` don't count here.
  const isWritten = sending.waiting.length > 0 || snapshot.queued.length > 0
  // Conversation draws these messages itself, so an invitation to write the first one would
  // contradict them.
  if (isNew && isWritten) return false
  // Must stand before the two general notes, which would otherwise hide that a folder is known.
  // With 'read-failed' the failure is still what is told, even if `lostFrom` is set.
  if (lostFrom && (isNew || unavailable === 'no-conversation')) {
    return <LostNote folder={lostFrom} home={home} onOpenTerminal={openTerminal} />
  }
  if (isNew) return <FirstMessageNote onOpenTerminal={openTerminal} />
  if (unavailable) return <UnavailableNote reason={unavailable} onOpenTerminal={openTerminal} />
  return (
    <Turns
      {...turns}
      snapshot={snapshot}
      working={chat.working}
      waiting={chat.waiting}
      lacksNews={chat.lacksNews}
      answerNumbers={chat.answerNumbers}
      foldWork={preferences?.foldWork !== false}
      onShowEarlier={onShowEarlier}
      isThread={forkedAt !== undefined}
      hasEarlier={hasEarlier}
      hiddenTurns={chat.hidden}
      apiReplies={chat.apiReplies}
      hideOtherSessions={chat.hidesOtherSessions}
    />
  )
}
