/*
 * Draws a request with its session, age, text and link, and offers to open the session, reply or
 * mark the request as read. The row keeps no state of its own: the parent says whether the reply
 * is open and where the session is, and hears of presses through callbacks. Changes to a request
 * go out through window.api, and their failures are only logged. Links are checked against the
 * allowed schemes before they can be opened.
 */
import { Bell, Check, Eye, Key, Link, type LucideIcon, MessageCircleQuestionMark, Reply } from 'lucide-react'
import { useRef } from 'react'
import { isLinkAllowed } from '../../../shared/link-schemes'
import type { InboxKind, InboxRequest } from '../../../shared/organisation/inbox'
import { openAddress } from '../open-outside'
import { IconButton } from '../ui/button'
import styles from './inbox.module.css'
import { InboxReplyBox } from './inbox-reply-box'
import { formatInboxAge, type locate, shortLink } from './words'

interface KindMeta {
  label: string
  Icon: LucideIcon
  color: string
}

/**
 * The type demands an entry for each kind, so adding a kind without one fails to compile.
 */
const INBOX_KIND_META: Readonly<Record<InboxKind, KindMeta>> = {
  login: { label: 'Sign in', Icon: Key, color: 'var(--status-request)' },
  review: { label: 'Review', Icon: Eye, color: 'var(--status-working)' },
  question: { label: 'Question', Icon: MessageCircleQuestionMark, color: 'var(--question)' },
  other: { label: 'Request', Icon: Bell, color: 'var(--text-muted)' },
}

/** The lists change when the main process says so; a refusal leaves them as they are. */
export const tell = (request: Promise<unknown>) =>
  void request.catch(error => console.error('[inbox] The requests could not be changed:', error))

interface InboxRowProps {
  request: InboxRequest
  place: ReturnType<typeof locate>
  /**
   * The moment from which the age is measured, in milliseconds like Date.now(), passed in so that
   * rows agree.
   */
  now: number
  linkSchemes: readonly string[] | undefined
  isReplying: boolean
  onReply(isOpen: boolean): void
  onOpen(): void
}

/** One request. The whole row opens its session; what lies on it has its own use. */
export function InboxRow({ request, place, now, linkSchemes, isReplying, onReply, onOpen }: InboxRowProps) {
  const { id, kind, text, url, at, readAt, sessionId } = request
  // When set, replyBlocked is the reason why no reply is possible. It becomes the button's title,
  // disables the button and hides a reply box that was already open; undefined allows replying.
  const { sessionName, workspaceName, replyBlocked } = place
  // The types rule out an unknown kind, but a request that arrives with one at run time still gets
  // the look of 'other' instead of breaking the row.
  const { label, Icon, color } = INBOX_KIND_META[kind] ?? INBOX_KIND_META.other
  // Gets the keyboard back when the reply box closes. That waits for the next frame, when a box
  // opened in another row can already have focused its field, and a focused text area keeps the
  // keyboard.
  const toggle = useRef<HTMLButtonElement>(null)
  return (
    <article className={styles.request} data-read={readAt !== undefined}>
      <button
        type="button"
        className={styles.open}
        aria-label={`${sessionName}: ${text}`}
        title={`${label} — ${text}\n${new Date(at).toLocaleString()}`}
        onClick={onOpen}
      />
      <Icon size={16} color={color} />
      <header className={styles.who}>
        {!readAt && <i className={styles.dot} />}
        <b className="truncate">{sessionName}</b>
        {workspaceName && <span className="truncate">{workspaceName}</span>}
        <span className={styles.age}>{formatInboxAge(at, now)}</span>
        <IconButton
          ref={toggle}
          size="tiny"
          title={
            replyBlocked ??
            'Reply\nSends your answer to this session, as the Chat view does. The request stays unread.'
          }
          aria-label="Reply"
          aria-pressed={isReplying}
          disabled={replyBlocked !== undefined}
          onClick={() => onReply(!isReplying)}
        >
          <Reply size={14} />
        </IconButton>
        {!readAt && (
          <IconButton size="tiny" title="Mark as read" onClick={() => tell(window.api.markInboxRead(id))}>
            <Check size={14} />
          </IconButton>
        )}
      </header>
      <p className={styles.text}>{text}</p>
      {url && <LinkButton url={url} isAllowed={isLinkAllowed(url, linkSchemes)} />}
      {isReplying && replyBlocked === undefined && (
        <InboxReplyBox
          requestId={id}
          sessionId={sessionId}
          onClosed={() =>
            requestAnimationFrame(() => {
              // It may have closed because another one opened.
              if (!document.activeElement?.matches('textarea')) toggle.current?.focus()
            })
          }
        />
      )}
    </article>
  )
}

/**
 * A link that isn't allowed is marked with aria-disabled, not disabled, so it can still be focused
 * and show its title with the reason. The browser therefore still delivers the click, and the
 * handler has to check isAllowed itself.
 */
function LinkButton({ url, isAllowed }: { url: string; isAllowed: boolean }) {
  const refusal = "This kind of link isn't allowed. Add its scheme in Settings > Terminal to open it."
  return (
    <button
      type="button"
      className={styles.link}
      aria-disabled={!isAllowed}
      title={isAllowed ? url : `${url}\n${refusal}`}
      onClick={() => isAllowed && void openAddress(url)}
    >
      <Link size={12} />
      <span className="truncate">{shortLink(url)}</span>
    </button>
  )
}
