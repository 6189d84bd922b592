/*
 * Sends a typed reply to a session and says below the field what became of it. The text lives in a
 * draft kept under the request's id, not in this component, so closing the box doesn't discard it.
 * Enter and the button go through the same check and the same send. A refused reply stays in the
 * field for another try.
 */
import { ArrowUp } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { SendResult } from '../../../shared/conversation/chat-result'
import { readDraftText, useDraftText } from '../ui/drafts'
import { FieldNote, TextArea } from '../ui/field'
import styles from './inbox.module.css'

const HINT = 'Enter to send · Shift+Enter for a new line · Esc to close'
const SENT_MESSAGE = 'Sent'
const QUEUED_MESSAGE = 'Queued — it goes in when the agent finishes its turn'
const UNREACHABLE: SendResult = {
  status: 'rejected',
  reason: 'failed',
  message: 'Could not reach the session.',
}

interface InboxReplyBoxProps {
  requestId: string
  sessionId: string
  onClosed(): void
}

/** Answers a session without going there. */
export function InboxReplyBox({ requestId, sessionId, onClosed }: InboxReplyBoxProps) {
  // The popover builds the same key to see whether a reply has text, so both must change together.
  const draft = `inbox:${requestId}`
  const [text, write] = useDraftText(draft)
  // Null until something is sent, and again after the next edit; 'sending' while the answer is
  // awaited.
  const [result, setResult] = useState<SendResult | 'sending' | null>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  // Lets the cleanup below call the latest onClosed although its effect doesn't run again when the
  // prop changes.
  const tellClosed = useEffectEvent(onClosed)
  useEffect(() => {
    field.current!.focus()
    return () => tellClosed()
  }, [])

  // Text of nothing but white space can't be sent, nor can a second reply while one is on its way.
  const canSend = result !== 'sending' && text.trim() !== ''
  const send = async () => {
    if (!canSend) return
    setResult('sending')
    // A call that fails becomes a rejected result, so the lines below have one kind of answer to
    // handle. The text goes out untrimmed.
    const answer = await window.api.sendChatMessage(sessionId, text, { draft }).catch(error => {
      console.error('[inbox] A reply could not be sent:', error)
      return UNREACHABLE
    })
    setResult(answer)
    // What was typed meanwhile is the next reply.
    const now = readDraftText(draft)
    // The draft is read afresh because text is still the value from when sending began. Only an
    // accepted reply that nobody has edited since empties the field.
    write(answer.status !== 'rejected' && now === text ? '' : now)
  }
  const handleKey = (event: KeyboardEvent) => {
    // Keeps typing from key handlers on the elements around the field, such as those of the list
    // of rows.
    event.stopPropagation()
    // An Enter that ends a composition only confirms the composed text; it must not send.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    void send()
  }
  const isRefused = result !== null && result !== 'sending' && result.status === 'rejected'
  return (
    <div className={styles.reply}>
      <div className={styles.replyField}>
        <TextArea
          ref={field}
          rows={2}
          aria-label="Reply"
          placeholder="Reply to this session…"
          value={text}
          onChange={event => {
            write(event.target.value)
            // An edit wipes the last outcome and brings the hint back. During sending it must not,
            // as that would allow a second send before the first is answered.
            if (result !== 'sending') setResult(null)
          }}
          onKeyDown={handleKey}
        />
        <button
          type="button"
          className={styles.send}
          title="Send (Enter)"
          aria-label="Send reply"
          disabled={!canSend}
          onClick={() => void send()}
        >
          <ArrowUp size={14} />
        </button>
      </div>
      <FieldNote isProblem={isRefused}>{statusWords(result)}</FieldNote>
    </div>
  )
}

function statusWords(result: SendResult | 'sending' | null): string {
  if (result === null) return HINT
  if (result === 'sending') return 'Sending…'
  if (result.status === 'rejected') return result.message
  return result.status === 'queued' ? QUEUED_MESSAGE : SENT_MESSAGE
}
