/*
 * Shows a comment as it will be sent, lets the person pick a session for it, and sends it. A
 * sending has one of four ends: done leaves through onDone, while busy, refused and not answering
 * stay in the sheet as its outcome. Each sending carries a request id that outlives a missing
 * answer, so trying again can't type the comment twice. TargetChoice appears only when a session
 * must or may be chosen, and a new choice clears the last outcome.
 */
import { TriangleAlert } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { SendResult } from '../../../../shared/conversation/chat-result'
import { PHONE_MAX_COMMENT_CHARS } from '../../../../shared/phone/documents'
import type { PhoneSessionRow } from '../../../../shared/phone/sessions'
import { InputBusyNote } from '../../chat/composer/input-busy-note'
import { Button } from '../../ui/button'
import { copyText } from '../../ui/copying'
import { useMoment } from '../../ui/use-moment'
import { askFor, chatPath, getSessions, PhoneApiError } from '../requests/client'
import { AT_ONCE_MS, actingPost, newRequestId, repeatUntilAnswered } from '../requests/repeating'
import { Sheet, SheetButtons, SheetTitle } from '../sheets/sheet'
import { commentTooLong } from './doc-messages'
import styles from './doc-sheets.module.css'
import {
  type CommentTarget,
  NOT_ANSWERING,
  routeRefusal,
  type SendOutcome,
  sendOutcome,
} from './send-outcome'

/** The tap that made the comment must not send it as well. */
const ARM_MS = 600
const COPIED_MS = 1500

/** Again under the same id until the Mac answers, so that nothing is typed twice. */
async function sendComment(
  target: CommentTarget,
  text: string,
  clearDraft: string | undefined,
  requestId: string,
): Promise<SendOutcome> {
  // The same deadline goes into the request and into the repeating, so both end at one moment.
  const until = Date.now() + AT_ONCE_MS
  // An undefined clearDraft is left out of the body altogether. An empty string is still sent, as
  // only undefined is tested for.
  const request = actingPost({ text, ...(clearDraft !== undefined && { clearDraft }) }, until, requestId)
  try {
    const result = await repeatUntilAnswered(
      signal => askFor<SendResult>(chatPath(target.id, 'send'), { ...request, signal }),
      until,
    )
    return sendOutcome(result, target)
  } catch (error) {
    // An error with a code from the Mac becomes a refusal. Everything else becomes the shared
    // NOT_ANSWERING object, which the sheet recognizes by identity, so it must be returned as it
    // is and not copied.
    return error instanceof PhoneApiError ? routeRefusal(error.code, error.message) : NOT_ANSWERING
  }
}

interface DocSendSheetProps {
  /** As it will be sent. */
  text: string
  /** The session that the document came from, if it can take it. */
  target: CommentTarget | null
  onCancel(): void
  onDone(notice: string, target: CommentTarget): void
  onOpenChat(sessionId: string): void
}

/** Hands what the person wrote on a document to an agent. */
export function DocSendSheet({ text, target: first, onCancel, onDone, onOpenChat }: DocSendSheetProps) {
  // The prop is only the starting value. It stays at hand as "first", to tell whether the person
  // has moved to another session.
  const [target, setTarget] = useState(first)
  const [outcome, setOutcome] = useState<Exclude<SendOutcome, { kind: 'done' }> | null>(null)
  const [isSending, setIsSending] = useState(false)
  const [isArmed, setIsArmed] = useState(false)
  const [copied, showCopied] = useMoment<boolean>(COPIED_MS)
  const [hasCopyFailed, setHasCopyFailed] = useState(false)
  const words = useRef<HTMLPreElement>(null)
  /** What wasn't answered is asked again under the same id. */
  const attempt = useRef({ key: '', requestId: '' })
  // The timer passes true on to setIsArmed. Until then the Send button is disabled.
  useEffect(() => {
    const timer = setTimeout(setIsArmed, ARM_MS, true)
    return () => clearTimeout(timer)
  }, [])
  const refusal = outcome?.kind === 'refused' ? outcome : null
  // The last condition keeps the choice on screen after it was used. Say a comment for s1 is
  // refused and may go elsewhere: choosing s2 clears the refusal, but s2 differs from s1, so the
  // list stays. Without this it would vanish on the first choice.
  const isChoosing = first === null || refusal?.canChoose === true || target?.id !== first.id
  const isTooLong = commentTooLong(text)

  // The Send button gives no clearDraft. Only the busy note does, with the very draft that it
  // showed to the person.
  const send = async (clearDraft?: string) => {
    if (!target) return
    setIsSending(true)
    setOutcome(null)
    // The key tells whether this is the same attempt. Sending to s1 gives '["s1",null]', and
    // sending with the draft "abc" cleared gives '["s1","abc"]', so the second is a new request
    // with an id of its own. The text isn't part of the key, so code that let it change while the
    // sheet is open would have to add it.
    const key = JSON.stringify([target.id, clearDraft])
    if (attempt.current.key !== key) attempt.current = { key, requestId: newRequestId() }
    const result = await sendComment(target, text, clearDraft, attempt.current.requestId)
    setIsSending(false)
    if (result.kind === 'done') return onDone(result.notice, target)
    // Any real answer settles the attempt, so the next try needs a new id. The empty key does
    // this, as it never equals a JSON array. Only NOT_ANSWERING leaves the key, since the Mac may
    // have taken the comment without its answer arriving.
    if (result !== NOT_ANSWERING) attempt.current.key = ''
    setOutcome(result)
  }
  // If copying fails, the comment is selected in the sheet, so that the person can copy it by
  // hand. The warning stays until a later copy succeeds.
  const copy = async () => {
    const isCopied = await copyText(text, 'the comment')
    setHasCopyFailed(!isCopied)
    if (isCopied) showCopied(true)
    else getSelection()?.selectAllChildren(words.current!)
  }
  return (
    <Sheet
      label="Send this comment"
      isBusy={isSending}
      onClose={onCancel}
      head={
        <>
          <SheetTitle>Send this comment</SheetTitle>
          <p className={styles.to}>Send to {target ? <strong>{target.name}</strong> : 'Choose a session…'}</p>
        </>
      }
    >
      {isChoosing && (
        <TargetChoice
          target={target}
          onChoose={next => {
            setTarget(next)
            setOutcome(null)
          }}
        />
      )}
      <pre ref={words} className={styles.words}>
        {text}
      </pre>
      {isTooLong && (
        <Warning>
          {text.length.toLocaleString()} characters. A comment can hold{' '}
          {PHONE_MAX_COMMENT_CHARS.toLocaleString()}.
        </Warning>
      )}
      {hasCopyFailed && <Warning>Copy failed — select the text</Warning>}
      {refusal && <Warning>{refusal.message}</Warning>}
      {outcome?.kind === 'busy' && (
        <InputBusyNote
          key={outcome.draft}
          draft={outcome.draft}
          onClearAndSend={() => void send(outcome.draft)}
          onDismiss={() => setOutcome(null)}
        />
      )}
      <SheetButtons>
        {refusal?.opensChat && target && <Button onClick={() => onOpenChat(target.id)}>Open chat</Button>}
        <Button onClick={copy}>{copied ? 'Copied' : 'Copy'}</Button>
        <Button disabled={isSending} onClick={onCancel}>
          Cancel
        </Button>
        {refusal?.canSendAgain !== false && (
          <Button
            kind="primary"
            disabled={!isArmed || isSending || isTooLong || !target || outcome?.kind === 'busy'}
            onClick={() => void send()}
          >
            {isSending ? 'Sending…' : refusal ? 'Send again' : 'Send'}
          </Button>
        )}
      </SheetButtons>
    </Sheet>
  )
}

const Warning = ({ children }: { children: ReactNode }) => (
  <p className={styles.warning} role="alert">
    <TriangleAlert size={16} aria-hidden />
    <span>{children}</span>
  </p>
)

interface TargetChoiceProps {
  target: CommentTarget | null
  onChoose(target: CommentTarget | null): void
}

function TargetChoice({ target, onChoose }: TargetChoiceProps) {
  const [sessions, setSessions] = useState<PhoneSessionRow[]>([])
  useEffect(() => {
    // Asks without a deadline until the sessions come. Those without an agent are left out, as a
    // CommentTarget is made with one.
    repeatUntilAnswered(getSessions, Infinity).then(
      answer => setSessions(answer.sessions.filter(({ agent }) => agent !== null)),
      // Nothing can be chosen then.
      () => {},
    )
  }, [])
  // The target may be missing from the list, above all before the sessions have loaded. The select
  // then falls back to the empty option, so that its value always has an option to match.
  const isListed = sessions.some(({ id }) => id === target?.id)
  // The empty option matches no session and so reports null, which disables Send.
  const choose = (id: string) => {
    const session = sessions.find(row => row.id === id)
    onChoose(session?.agent ? { id, name: session.name, agent: session.agent } : null)
  }
  return (
    <select
      className={styles.choice}
      aria-label="Session"
      value={isListed ? target!.id : ''}
      onChange={event => choose(event.target.value)}
    >
      {!isListed && <option value="">Choose a session…</option>}
      {sessions.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </select>
  )
}
