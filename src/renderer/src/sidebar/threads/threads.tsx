/*
 * Lists reply threads in the sidebar, and opens, renames or closes them. A press on a row selects
 * it and shows the thread as a session of its own, while its quote or the first action shows it
 * beside the parent's chat. The selection is local to the list, but the id being renamed is in the
 * sidebar's shared state, so the list ends a rename that none of its rows can show. Opening and
 * closing look up the session they need at the time of the press, and do nothing if the model no
 * longer has it.
 */
import { Columns2, X } from 'lucide-react'
import { type RefObject, useEffect, useRef, useState } from 'react'
import { type ListedThread, threadDisplayName } from '../../../../shared/conversation/threads'
import { findSession } from '../../../../shared/records/lists'
import { requestThreadReveal, setOpenThread } from '../../chat/threads/open-threads'
import { renameSessionById } from '../../model/edits/sessions'
import { readModel, useWindow } from '../../model/model'
import { viewedSessionId } from '../../model/on-screen'
import { chooseSession, handleSelect } from '../../model/select-session'
import { switchSessionView } from '../../session-chat/switch-session-view'
import { IconButton } from '../../ui/button'
import { StatusDot } from '../../ui/marks/status-dot'
import { NameField } from '../../ui/rows/name-field'
import { Row, RowActions, RowButton } from '../../ui/rows/row'
import { useNow } from '../../ui/use-now'
import { editName, openMenu, useSidebar } from '../sidebar-state'
import { endFromList } from '../sidebar-view'
import styles from './threads.module.css'
import { shortActivityTime } from './use-chat-threads'

const STATUS_WORDS = { waiting: 'Waiting for you', working: 'Working', idle: null }

/** Every reply thread, the latest first. */
export function SidebarThreads(props: { threads: readonly ListedThread[] }) {
  const list = useRef<HTMLUListElement>(null)
  const threads = useSteadyOrder(props.threads, list)
  const [selectedId, setSelectedId] = useState<string | null>(null)
  const now = useNow()
  const renamingId = useSidebar(state => state.renamingId)
  // The row that had the field may be gone, or was never one of these.
  const isStray = renamingId !== null && threads.every(({ childId }) => childId !== renamingId)
  // This changes shared state, which a render must not do, so it waits for an effect. It also runs
  // for an empty list, where `every` is true: the hooks therefore stand above the early return.
  useEffect(() => {
    if (isStray) editName(null)
  }, [isStray])

  if (threads.length === 0) {
    return <p className={styles.empty}>No threads yet — use Reply in thread on an answer</p>
  }
  return (
    <ul ref={list} aria-label="Threads" className={styles.threads}>
      {threads.map(thread => (
        <li key={thread.childId}>
          <ThreadRow
            thread={thread}
            now={now}
            isSelected={thread.childId === selectedId}
            onOpen={() => {
              setSelectedId(thread.childId)
              openThread(thread.childId)
            }}
            onOpenBeside={() => {
              setSelectedId(thread.childId)
              openThreadBeside(thread)
            }}
          />
        </li>
      ))}
    </ul>
  )
}

function openThread(childId: string): void {
  const entry = findSession(readModel().workspaces, childId)
  if (!entry) return
  switchSessionView(childId, 'chat')
  chooseSession(entry.workspace.id, childId)
}

function openThreadBeside({ childId, parentId }: ListedThread): void {
  const parent = findSession(readModel().workspaces, parentId)
  if (!parent) return
  requestThreadReveal(parentId, childId)
  setOpenThread(parentId, childId)
  switchSessionView(parentId, 'chat')
  // The thread takes the keyboard, not the chat that it stands beside.
  handleSelect(parent.workspace, parent.session)
}

interface ThreadRowProps {
  thread: ListedThread
  now: number
  isSelected: boolean
  onOpen(): void
  onOpenBeside(): void
}

function ThreadRow({ thread, now, isSelected, onOpen, onOpenBeside }: ThreadRowProps) {
  const { childId, name, status, parentId, parentName, workspaceName, quote, lastActivityAt } = thread
  const isRenaming = useSidebar(({ renamingId }) => renamingId === childId)
  // The child is the viewed session after `onOpen`, its parent after `onOpenBeside`, so either one
  // counts.
  const isOnScreen = useWindow(model => [childId, parentId].includes(viewedSessionId(model) ?? ''))
  // Threads of one parent all count as on screen when that parent is viewed. The list's own
  // selection picks the single row to light.
  const isActive = isSelected && isOnScreen
  const dot = (
    <span className={styles.dot}>
      <StatusDot state={status} ring={status === 'waiting'} title={STATUS_WORDS[status] ?? 'Idle'} />
    </span>
  )
  if (isRenaming) {
    // The field hands over null when there is no name to save. It closes in both cases, without
    // waiting for the rename to finish.
    const rename = (typed: string | null) => {
      if (typed !== null) void renameSessionById(childId, typed)
      editName(null)
    }
    return (
      <div className={styles.renaming}>
        {dot}
        <NameField name={name} label="Thread name" onFinish={rename} />
      </div>
    )
  }

  // Parent `Fix login` in workspace `shop` gives `in Fix login · shop`. Without a workspace name
  // the last part is empty and the separator goes with it.
  const place = ['in ', parentName, workspaceName && ` · ${workspaceName}`].join('')
  // Null for an idle thread, which leaves out the words at the row's end; the dot's title still
  // says `Idle`.
  const words = STATUS_WORDS[status]
  return (
    <Row
      className={styles.thread}
      isActive={isActive}
      onContextMenu={event => openMenu(event, 'session', childId)}
    >
      <RowButton
        className={styles.main}
        tabIndex={-1}
        data-thread-nav={childId}
        aria-current={isActive}
        title={`Open «${name}» as a session`}
        onPress={onOpen}
        onDoubleClick={() => editName(childId)}
      >
        {dot}
        <span className={styles.line}>
          <span className="truncate" title={name}>
            {threadDisplayName(name)}
          </span>
          <time title={new Date(lastActivityAt).toLocaleString()}>
            {shortActivityTime(lastActivityAt, now)}
          </time>
        </span>
        <span className={`truncate ${styles.place}`} title={place}>
          {place}
        </span>
        {quote && (
          // biome-ignore lint/a11y/noStaticElementInteractions: a button of the row does the same
          // biome-ignore lint/a11y/useKeyWithClickEvents: likewise
          <q
            className={styles.quote}
            title={`Show this reply in «${parentName}», the thread beside it`}
            onClick={event => {
              // The quote lies inside the row's button, whose press opens the thread as a session.
              // This click must not go on to it.
              event.stopPropagation()
              onOpenBeside()
            }}
          >
            {quote}
          </q>
        )}
        {words && (
          <span className={styles.status} data-state={status}>
            {words}
          </span>
        )}
      </RowButton>
      <RowActions>
        <IconButton
          size="tiny"
          title="Open beside its parent's chat"
          aria-label={`Open «${name}» beside its parent's chat`}
          onClick={onOpenBeside}
        >
          <Columns2 size={14} />
        </IconButton>
        <IconButton
          size="tiny"
          title="Close thread"
          aria-label={`Close «${name}»`}
          onClick={() => closeThread(childId)}
        >
          <X size={14} />
        </IconButton>
      </RowActions>
    </Row>
  )
}

function closeThread(childId: string): void {
  const entry = findSession(readModel().workspaces, childId)
  if (entry) endFromList(entry.workspace.id, childId)
}

/** Nothing moves under the pointer: until it leaves the list, the threads keep their places, with new ones above. */
function useSteadyOrder(threads: readonly ListedThread[], list: RefObject<HTMLElement | null>) {
  // The order returned last. It is a ref and not state because it is written during the render and
  // must not cause another one.
  const shown = useRef(threads)
  const placeOf = ({ childId }: ListedThread) => shown.current.findIndex(other => other.childId === childId)
  // Asked anew at each render. Without a list element, as on the first render, nothing is held and
  // the incoming order is taken.
  const isHeld = list.current?.matches(':hover') ?? false
  // With B, A shown and A, C, B coming in, the places are 1, -1 and 0, so the result is C, B, A.
  // Several new threads all get -1 and keep their incoming order, since the sort is stable. The
  // incoming threads are what is sorted, so ended ones drop out and the rest have fresh data.
  shown.current = isHeld ? threads.toSorted((a, b) => placeOf(a) - placeOf(b)) : threads
  return shown.current
}
