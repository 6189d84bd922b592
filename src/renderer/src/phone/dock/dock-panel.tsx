/*
 * Reads the dock's list from the Mac again and again while the panel is mounted, and draws it as
 * an open and a recently closed section. A failed reading keeps the last good list, so the rows
 * stay and only the words around them change. The actions pass unchanged from the panel through
 * the sections to the rows. Each row decides by its item whether a tap follows a link, opens a
 * document or unfolds the second line.
 */
import { BookOpen, ExternalLink, FileText, Link, Pin, X } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { PHONE_API } from '../../../../shared/phone/api'
import type { PhoneDockItem, PhoneDockList } from '../../../../shared/phone/dock'
import { Button, IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { computerWord } from '../../ui/mac'
import { Panel, PanelNote } from '../panels/panel'
import { forPolling, PhoneApiError, read } from '../requests/client'
import styles from './dock-panel.module.css'

const POLL_MS = 5000

type Failure = 'gone' | 'offline' | null

/** The list as it was read last, and what became of the last reading. */
function useDock() {
  const [dock, setDock] = useState<{ list: PhoneDockList | null; failure: Failure }>({
    list: null,
    failure: null,
  })
  // Reads at once, then every five seconds, and again when the page's visibility changes. The
  // cleanup must undo all three: an answer that is still on its way is dropped through isShown.
  useEffect(() => {
    let isShown = true
    const readAgain = async () => {
      // The timer runs on while the page is hidden, but asks nothing. The visibilitychange
      // listener makes up for it: the list is read as soon as the page shows again, without
      // waiting for the next tick.
      if (document.hidden) return
      try {
        const list = await read<PhoneDockList>(PHONE_API.dock, ['open', 'closed'], forPolling())
        if (isShown) setDock({ list, failure: null })
      } catch (error) {
        // Only a 404 counts as gone. Any other error, with or without an answer from the Mac,
        // counts as offline.
        const isGone = error instanceof PhoneApiError && error.status === 404
        // The list is taken from the current state, because this closure was made on the first
        // render, when the list was still null.
        if (isShown) setDock(({ list }) => ({ list, failure: isGone ? 'gone' : 'offline' }))
      }
    }
    void readAgain()
    const timer = setInterval(readAgain, POLL_MS)
    document.addEventListener('visibilitychange', readAgain)
    return () => {
      isShown = false
      clearInterval(timer)
      document.removeEventListener('visibilitychange', readAgain)
    }
  }, [])
  return dock
}

/**
 * Null means that there is nothing to tell, and then the panel draws no status line.
 */
function statusText({ status, asOf }: Pick<PhoneDockList, 'status' | 'asOf'>): string | null {
  switch (status) {
    case 'live':
      return null
    case 'chrome_off': {
      if (asOf === null) return 'Chrome is off'
      // An undefined locale means the browser's own, so the same moment may read 14:05 on one
      // phone and 02:05 PM on another.
      const time = new Date(asOf).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })
      return `Chrome is off · list from ${time}`
    }
    case 'outdated':
      return 'Pallory did not answer. It may be older than 0.7.0 — update and reload it.'
    default:
      return 'Could not read the Dock list.'
  }
}

/**
 * Used only when the list has no rows. A status without an entry here falls back to "No list to
 * show yet."
 */
const EMPTY_NOTES: Partial<Record<PhoneDockList['status'], string>> = {
  chrome_off: `Open Chrome on the ${computerWord} to see the list.`,
  live: 'Nothing in the Dock yet.',
}

interface RowActions {
  onOpenSession(sessionId: string): void
  /** Missing on a device that only watches. */
  onOpenDoc: ((item: PhoneDockItem) => void) | undefined
}

/** The documents and links that the Mac's dock holds, in its order. */
export function PhoneDockPanel({ onClose, ...actions }: RowActions & { onClose(): void }) {
  const { list, failure } = useDock()
  const status = list && statusText(list)
  // No list yet counts as empty too, so the note also covers the first loading.
  const isEmpty = !list || list.open.length + list.closed.length === 0
  // The order matters: a failure of "gone" wins over what an earlier list said. Being offline
  // before the first list still reads as loading here, while the panel's head says that it is
  // reconnecting.
  const emptyNote =
    failure === 'gone'
      ? `Pallory is not on this ${computerWord}.`
      : list
        ? (EMPTY_NOTES[list.status] ?? 'No list to show yet.')
        : 'Loading the Dock…'
  return (
    <Panel
      label="Pallory"
      head={
        <>
          <BookOpen size={20} />
          <h2>
            Dock{' '}
            <small role="status">
              {failure === 'offline' ? `Reconnecting to the ${computerWord}…` : `${computerWord} order`}
            </small>
          </h2>
          <IconButton title="Close Dock" onClick={onClose}>
            <X size={22} />
          </IconButton>
        </>
      }
    >
      <div className={styles.list}>
        {status && (
          <p className={styles.status} role="status">
            {status}
          </p>
        )}
        {isEmpty ? (
          <PanelNote>{emptyNote}</PanelNote>
        ) : (
          <>
            <DockSection title={`Open ${list.open.length}`} items={list.open} {...actions} />
            <DockSection title="Recently closed" items={list.closed} {...actions} />
          </>
        )}
      </div>
    </Panel>
  )
}

function DockSection({ title, items, ...actions }: RowActions & { title: string; items: PhoneDockItem[] }) {
  if (items.length === 0) return null
  return (
    <section>
      <h3>{title}</h3>
      {items.map(item => (
        <DockRow key={item.key} item={item} {...actions} />
      ))}
    </section>
  )
}

function DockRow({ item, onOpenSession, onOpenDoc }: RowActions & { item: PhoneDockItem }) {
  const { title, sub, pinned, missing, kind, url, session, sessionGone } = item
  const [isExpanded, setIsExpanded] = useState(false)
  // A deleted item keeps its row but is no link even if it has an address. It is then drawn as a
  // button that only unfolds the second line.
  const isLink = url !== undefined && !missing
  const open = () => {
    // All three conditions must hold to open a document. On a device that only watches, onOpenDoc
    // is undefined, so a tap on a file unfolds its second line instead.
    if (kind === 'file' && !missing && onOpenDoc) onOpenDoc(item)
    else setIsExpanded(!isExpanded)
  }
  const Icon = kind === 'link' ? Link : FileText
  const body: ReactNode = (
    <>
      <Icon size={18} aria-hidden />
      <span className={styles.text}>
        <span className={styles.title}>
          {pinned && <Pin size={14} aria-label="Pinned" />}
          <span className="truncate">{title}</span>
          {missing && <small>Deleted</small>}
          {isLink && <ExternalLink size={14} aria-label="Opens in the browser" />}
        </span>
        <span className={classes(styles.sub, !isExpanded && 'truncate')}>{sub}</span>
      </span>
    </>
  )
  // The session's button stands beside the body and not in it, because HTML allows no button
  // inside a link or another button. So a tap on the session doesn't also open the item.
  return (
    <div className={styles.row}>
      {isLink ? (
        <a className={styles.body} href={url} target="_blank" rel="noopener noreferrer">
          {body}
        </a>
      ) : (
        <button type="button" className={styles.body} onClick={open}>
          {body}
        </button>
      )}
      {session && (
        <Button className={styles.session} onClick={() => onOpenSession(session.id)}>
          <span className="truncate">{session.name}</span>
        </Button>
      )}
      {sessionGone && <small className={styles.gone}>Session closed</small>}
    </div>
  )
}
