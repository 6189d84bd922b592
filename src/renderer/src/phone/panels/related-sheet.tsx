/*
 * Asks the Mac which sessions are related to one session and lists them in a sheet, grouped by
 * where they stand to it. The request is repeated until it is answered or fails for good, and the
 * body shows a waiting line, a failure or the groups accordingly. Reply threads and the state of
 * each session come from the caller instead, so they don't depend on what this answer holds.
 */
import { Network, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { isTalkSession } from '../../../../shared/organisation/talk-sessions'
import { PHONE_API, type PhoneRelatedResponse, type PhoneRelatedRow } from '../../../../shared/phone/api'
import type { PhoneSessionRow, PhoneSessionState } from '../../../../shared/phone/sessions'
import { IconButton } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { SessionDot } from '../list/session-marks'
import { read, sessionPath } from '../requests/client'
import { repeatUntilAnswered } from '../requests/repeating'
import { Sheet, SheetTitle } from '../sheets/sheet'
import styles from './related-sheet.module.css'

/**
 * Each 'list' is a field of the answer, and the order here is the order on screen.
 */
const RELATED_GROUPS = [
  { list: 'below', title: 'Below this session' },
  { list: 'above', title: 'Above this session' },
  { list: 'beside', title: 'Beside this session' },
  { list: 'also', title: 'Also related' },
] as const

const MAX_INDENT_LEVELS = 3
const INDENT_STEP_PX = 12
const INSET_PX = 16

interface PhoneRelatedSheetProps {
  sessionId: string
  name: string
  /** The reply threads of its chat, which no list has. */
  threads: readonly PhoneSessionRow[]
  stateOf(sessionId: string): PhoneSessionState | undefined
  onClose(): void
  onOpen(sessionId: string): void
}

/** The sessions that one session has to do with. */
export default function PhoneRelatedSheet({
  sessionId,
  name,
  threads,
  stateOf,
  onClose,
  onOpen,
}: PhoneRelatedSheetProps) {
  const [related, setRelated] = useState<PhoneRelatedResponse | null>(null)
  const [hasFailed, setHasFailed] = useState(false)
  useEffect(() => {
    // Cleared when the sheet goes or turns to another session, so that a late answer for the
    // earlier one is dropped.
    let isShown = true
    const path = sessionPath(PHONE_API.related, sessionId)
    const ask = (signal: AbortSignal) =>
      read<PhoneRelatedResponse>(path, ['name', 'below', 'above', 'beside', 'also'], { signal })
    // Infinity sets no deadline, unlike pairing, which gives up after a while. The second function
    // takes the errors that end the repeating.
    repeatUntilAnswered(ask, Infinity).then(
      answer => isShown && setRelated(answer),
      () => isShown && setHasFailed(true),
    )
    return () => {
      isShown = false
    }
  }, [sessionId])
  // The name from the caller stands in until the answer brings the Mac's.
  const title = `Related · ${related?.name ?? name}`
  return (
    <Sheet
      label={title}
      leavesList
      onClose={onClose}
      head={
        <div className={styles.head}>
          <Network size={20} />
          <SheetTitle>{title}</SheetTitle>
          <IconButton title="Close related sessions" data-autofocus onClick={onClose}>
            <X size={22} />
          </IconButton>
        </div>
      }
    >
      <div className={styles.body}>
        {hasFailed && <p>Couldn't read the related sessions from the {computerWord}.</p>}
        {!hasFailed && !related && <p>Reading…</p>}
        {related && <Groups related={related} threads={threads} stateOf={stateOf} onOpen={onOpen} />}
      </div>
    </Sheet>
  )
}

interface GroupsProps extends Pick<PhoneRelatedSheetProps, 'threads' | 'stateOf' | 'onOpen'> {
  related: PhoneRelatedResponse
}

function Groups({ related, threads, ...props }: GroupsProps) {
  // Threads aren't part of the answer, so they are checked apart: the empty text needs both to be
  // missing, and with threads alone the four groups are left out, together with the line for this
  // session.
  const hasRelated = RELATED_GROUPS.some(({ list }) => related[list].length > 0)
  if (!hasRelated && threads.length === 0) {
    return (
      <p>
        No related sessions yet. Sessions an agent here opens or works in show up on their own; pairs added by
        hand on the {computerWord} show here too.
      </p>
    )
  }
  // The line for this session belongs to the 'beside' section and shows even when nothing is
  // beside it, as long as one of the groups has a row. Threads are given the kind 'opened' and no
  // indent, so they look like plain rows without a mark.
  return (
    <>
      {hasRelated &&
        RELATED_GROUPS.map(({ list, title }) => (
          <section key={list}>
            {list === 'beside' && <p className={styles.own}>▸ {related.name} (this session)</p>}
            {related[list].length > 0 && <h3>{title}</h3>}
            {related[list].map(row => (
              <Row key={row.id} row={row} {...props} />
            ))}
          </section>
        ))}
      {threads.length > 0 && (
        <section>
          <h3>Threads in this chat</h3>
          {threads.map(({ id, name, workspaceName }) => (
            <Row key={id} row={{ id, name, workspaceName, kind: 'opened', indent: 0 }} {...props} />
          ))}
        </section>
      )}
    </>
  )
}

/**
 * A session whose state isn't known gets the idle dot. Only 'connected' and 'manual' are spelled
 * out as kinds.
 */
function Row({ row, stateOf, onOpen }: Omit<GroupsProps, 'related' | 'threads'> & { row: PhoneRelatedRow }) {
  const { id, name, workspaceName, kind, indent } = row
  // Deeper levels stop moving right, which leaves room for the name: indent 2 gives 16 + 2 × 12 =
  // 40 px, while 3 and 5 both give 52 px.
  const inset = INSET_PX + Math.min(indent, MAX_INDENT_LEVELS) * INDENT_STEP_PX
  return (
    <button type="button" className={styles.row} style={{ paddingLeft: inset }} onClick={() => onOpen(id)}>
      <SessionDot state={stateOf(id) ?? 'idle'} />
      <span className={styles.text}>
        <span className={styles.name}>
          <span className="truncate">{name}</span>
          {isTalkSession(row) && <small>Talk</small>}
          {kind === 'connected' && <small>connected</small>}
          {kind === 'manual' && <small>by hand</small>}
        </span>
        <span className={`truncate ${styles.second}`}>{workspaceName}</span>
      </span>
    </button>
  )
}
