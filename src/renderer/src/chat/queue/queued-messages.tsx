import { ArrowUp, Clock, Pencil, RotateCw, TriangleAlert, X } from 'lucide-react'
import { type ReactNode, type Ref, useEffect, useImperativeHandle, useState } from 'react'
import type { UnsentMessage } from '../../../../shared/conversation/chat-result'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { errorWords } from '../../../../shared/text/error-words'
import { Button, IconButton } from '../../ui/button'
import { CopyIconButton } from '../../ui/copy-button'
import { Key } from '../../ui/marks/labels'
import { Spinner } from '../../ui/measures'
import { showHandoffNotice } from '../../ui/notices/handoff-notice'
import { useOnePress } from '../../ui/one-press'
import { type Join, placeInDraft } from '../composer/drafts'
import { tellComing } from '../hand-off/carry-draft'
import { keepKeyboard } from '../turns/copy-buttons'
import { UserWords } from '../turns/user-text'
import styles from './queued-messages.module.css'

export interface QueueHandle {
  /** Sends the first message that waits. Answers whether there is one. */
  sendFirst(): boolean
}

interface QueuedMessagesProps {
  ref?: Ref<QueueHandle>
  sessionId: string
  transport: Pick<ChatTransport, 'discardQueued' | 'sendQueuedNow'>
  queued: ConversationSnapshot['queued']
  unsent: readonly UnsentMessage[]
  agentName: string
  /** Its turn goes on. After that they go, unless something else stands in the agent's input box. */
  isAtTurn: boolean
  /** The agent has gone on since they were read, and may have them. */
  mayBeGone: boolean
  /** Gives the keyboard to the message box: phones show theirs only at the tap itself, not once the text is there. */
  onBeforeEdit(): void
  /** Brings a text back for the person to go on with. */
  onEdit(text: string, fromSession: string, join?: Join): void
  onChanged(): void
  /** The key that sends the first message now; null while there is none. */
  sendNowKey: string | null
  /** Messages that are on their way to the end of the queue. */
  children?: ReactNode
}

const ALREADY_SENT = 'It was already sent.'
/** These may stand in the agent's input box still: sent again, they would be there twice. */
const NOT_RETRIED: readonly UnsentMessage['reason'][] = ['not_submitted', 'left_input']

/** After a turn, messages go at once. On a bad line it may take so long until that is known. */
const GOES_MS = 20_000

/** Whether the turn has just ended, so that what waited for that is on its way. */
function useJustEnded(isAtTurn: boolean): boolean {
  const [isOver, setIsOver] = useState(false)
  useEffect(() => {
    if (isAtTurn) return setIsOver(false)
    const timer = setTimeout(setIsOver, GOES_MS, true)
    return () => clearTimeout(timer)
  }, [isAtTurn])
  return !isAtTurn && !isOver
}

/** Messages that wait for the end of the agent's turn, and those that can't go any more. */
export function QueuedMessages(props: QueuedMessagesProps) {
  const { sessionId, transport, queued, unsent, onChanged } = props
  /** What was asked for and doesn't show yet: a message that is on its way, or one that is taken back. */
  const [marks, setMarks] = useState<Readonly<Record<string, 'sending' | 'gone'>>>({})
  const [editing, setEditing] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const areGoing = useJustEnded(props.isAtTurn)
  const mark = (id: string, as: 'sending' | 'gone' | null) =>
    setMarks(({ [id]: _, ...others }) => (as ? { ...others, [id]: as } : others))

  const listed = [...queued, ...unsent].map(({ id }) => id)
  if (Object.keys(marks).some(id => !listed.includes(id))) {
    setMarks(Object.fromEntries(Object.entries(marks).filter(([id]) => listed.includes(id))))
  }
  const shownQueued = queued.filter(({ id }) => marks[id] !== 'gone')
  const shownUnsent = unsent.filter(({ id }) => marks[id] !== 'gone')
  const waiting = areGoing ? 0 : shownQueued.filter(({ id }) => !marks[id]).length

  const sendNow = async (id: string) => {
    mark(id, 'sending')
    setError(null)
    try {
      const result = await transport.sendQueuedNow(sessionId, id)
      if (result.status === 'rejected') {
        mark(id, null)
        setError(result.message)
      }
    } catch (failure) {
      mark(id, null)
      setError(errorWords(failure))
    }
    onChanged()
  }
  /** Answers whether the message was still there. */
  const withdraw = async (id: string, taken?: string): Promise<boolean> => {
    setError(null)
    let isWithdrawn = false
    try {
      isWithdrawn = await transport.discardQueued(sessionId, id, taken)
      if (!isWithdrawn) setError(ALREADY_SENT)
    } catch (failure) {
      mark(id, null)
      setError(`Not withdrawn — it is still queued. ${errorWords(failure)}`)
    }
    onChanged()
    return isWithdrawn
  }
  const discard = (id: string) => {
    mark(id, 'gone')
    void withdraw(id)
  }
  const edit = async (id: string, text: string) => {
    setEditing(id)
    props.onBeforeEdit()
    const place = placeInDraft(sessionId)
    const isWithdrawn = await tellComing(sessionId, withdraw(id, text))
    setEditing(null)
    if (!isWithdrawn) return
    mark(id, 'gone')
    props.onEdit(text, sessionId, place)
  }
  useImperativeHandle(props.ref, () => ({
    sendFirst: () => {
      const first = queued.find(({ id }) => !marks[id])
      if (!first || editing !== null) return false
      void sendNow(first.id)
      return true
    },
  }))

  const isEmpty = shownQueued.length + shownUnsent.length === 0
  useEffect(() => {
    if (!isEmpty || error === null) return
    // With the last message this list goes, and nobody would read what it says.
    if (error === ALREADY_SENT) showHandoffNotice(sessionId, error)
    setError(null)
  }, [isEmpty, error, sessionId])

  // Whichever goes, another takes its place under the pointer.
  const onePress = useOnePress<HTMLDivElement>([...shownQueued, ...shownUnsent].map(({ id }) => id).join())
  if (isEmpty) return props.children
  const actions = { editing, onSend: sendNow, onEdit: edit, onDiscard: discard }
  return (
    <div className={styles.messages} {...onePress}>
      {shownQueued.length > 0 && (
        <ul aria-label="Queued messages" className={props.mayBeGone ? styles.mayBeGone : undefined}>
          {shownQueued.map(({ id, text }) => (
            <Message
              key={id}
              id={id}
              text={text}
              isSending={areGoing || marks[id] === 'sending'}
              {...actions}
            >
              <Button
                kind="quiet"
                size="small"
                icon={<ArrowUp size={14} />}
                title="Send now — the agent reads it when it can"
                disabled={editing !== null}
                onMouseDown={keepKeyboard}
                onClick={() => void sendNow(id)}
              >
                Send now
              </Button>
            </Message>
          ))}
        </ul>
      )}
      {props.children}
      {shownUnsent.length > 0 && (
        <ul aria-label="Messages not sent">
          {shownUnsent.map(({ id, text, reason, message }) => (
            <Message
              key={id}
              id={id}
              text={text}
              problem={message}
              isSending={marks[id] === 'sending'}
              {...actions}
            >
              {!NOT_RETRIED.includes(reason) && (
                <Button
                  kind="quiet"
                  size="small"
                  icon={<RotateCw size={14} />}
                  title="Retry — send it again from here"
                  disabled={editing !== null}
                  onMouseDown={keepKeyboard}
                  onClick={() => void sendNow(id)}
                >
                  Retry
                </Button>
              )}
            </Message>
          ))}
        </ul>
      )}
      {waiting > 0 && !props.mayBeGone && (
        <p className={styles.note}>
          <Clock size={12} />
          {waiting === 1 ? 'Sends' : 'They send'}{' '}
          {props.isAtTurn
            ? `when ${props.agentName} finishes this turn`
            : `once ${props.agentName} is ready for ${waiting === 1 ? 'it' : 'them'}`}
          {props.sendNowKey && (
            <>
              {' · '}
              <Key>{props.sendNowKey}</Key> sends {waiting === 1 ? 'it' : 'the first'} now
            </>
          )}
        </p>
      )}
      {error !== null && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
    </div>
  )
}

interface MessageProps {
  id: string
  text: string
  /** Why it didn't go. */
  problem?: string
  isSending: boolean
  /** The message that is being taken back. */
  editing: string | null
  onEdit(id: string, text: string): void
  onDiscard(id: string): void
  /** What sends it. */
  children: ReactNode
}

function Message({ id, text, problem, isSending, editing, onEdit, onDiscard, children }: MessageProps) {
  const name = problem === undefined ? 'queued message' : 'message not sent'
  return (
    <li className={styles.message} data-failed={problem !== undefined || undefined}>
      <div className={styles.bubble}>
        <UserWords text={text} />
      </div>
      {problem !== undefined && (
        <p className={styles.reason}>
          <TriangleAlert size={14} />
          {problem}
        </p>
      )}
      <div className={styles.actions}>
        {isSending ? (
          <span className={styles.sending}>
            <ArrowUp size={14} />
            Sending…
          </span>
        ) : (
          <>
            {children}
            <IconButton
              size="small"
              title="Edit — back into the box"
              aria-label={`Edit ${name}`}
              disabled={editing !== null}
              onClick={() => onEdit(id, text)}
            >
              {editing === id ? <Spinner label="Taking it back" /> : <Pencil size={14} />}
            </IconButton>
            <CopyIconButton label="Copy message" onMouseDown={keepKeyboard} textOf={() => text} />
            <IconButton
              size="small"
              title="Discard"
              aria-label={`Discard ${name}`}
              disabled={editing !== null}
              onMouseDown={keepKeyboard}
              onClick={() => onDiscard(id)}
            >
              <X size={14} />
            </IconButton>
          </>
        )}
      </div>
    </li>
  )
}
