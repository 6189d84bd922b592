/*
 * Opens a document through the Mac and shows it in a sandboxed frame that can reach the phone only
 * by messages. PhoneDocPanel asks for the document, OpenDocument keeps the state around it, such
 * as the current page, notes and sheets, and PhoneDocFrame loads the frame. Messages run the other
 * way: they are checked for their source, parsed, used by the frame for its own loading, and only
 * then passed up. The frame reads a page's kept state and OpenDocument writes it, so both must
 * build the key in the same way.
 */
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { DOCUMENT_SANDBOX, FRAME_DENIALS } from '../../../../shared/documents'
import { PHONE_API } from '../../../../shared/phone/api'
import type { PhoneDocMessage, PhoneDocOpened, PhoneDocRequest } from '../../../../shared/phone/documents'
import type { PhoneFileRefusal } from '../../../../shared/phone/files'
import { Button } from '../../ui/button'
import { classes } from '../../ui/classes'
import { hearFrame } from '../../ui/framed/hear-frame'
import { StoppedPage } from '../../ui/framed/stopped-page'
import { computerWord } from '../../ui/mac'
import type { FileTarget } from '../app/navigation'
import { Panel } from '../panels/panel'
import { askFor, jsonPost } from '../requests/client'
import { onConnectionReturn } from '../requests/page-return'
import { DocLinkSheet } from './doc-link-sheet'
import { composeComment, frameAddress, fromDocFrame, pageAddress, parseDocMessage } from './doc-messages'
import { DocSendSheet } from './doc-send-sheet'
import { docStoreKey, keepDocStore, readDocStore } from './doc-store'
import styles from './document-panel.module.css'
import { FileHead, FileNote, Offline, Refused } from './file-panel'
import { lastSegment } from './file-words'

type Load = PhoneDocOpened | PhoneFileRefusal | { status: 'loading' } | { status: 'offline' }

/**
 * A target from the dock is asked for by its key alone. Any other is named by its session and
 * path.
 */
const requestFor = (target: FileTarget): PhoneDocRequest =>
  'dock' in target ? { dock: target.dock } : { session: target.sessionId, path: target.path }

async function openDocument(target: FileTarget): Promise<Load> {
  try {
    // A refusal is an ordinary answer with a status of its own and is returned as such. Only a
    // thrown error ends as offline.
    return await askFor<Load>(PHONE_API.docOpen, jsonPost(requestFor(target)))
  } catch {
    return { status: 'offline' }
  }
}

interface PhoneDocPanelProps {
  target: FileTarget
  onClose(): void
  onOpenFile(sessionId: string, path: string): void
  onOpenChat(sessionId: string): void
}

/** A page that an agent wrote, drawn as on the Mac. */
export function PhoneDocPanel({ target, onClose, onOpenFile, onOpenChat }: PhoneDocPanelProps) {
  const [load, setLoad] = useState<Load>({ status: 'loading' })
  // The title stays empty until the page reports one, and the head uses the opened document's
  // title meanwhile. When isOpened is false, the person has gone on to another page, and the head
  // gets no raw address, since that belongs to the opened one.
  const [shown, setShown] = useState({ title: '', isOpened: true })
  // Going back to loading takes OpenDocument off the screen. A retry therefore begins with a fresh
  // frame and without the old notes or an open sheet.
  const loadAgain = useCallback(async () => {
    setLoad({ status: 'loading' })
    setLoad(await openDocument(target))
  }, [target])
  // The "void" drops the promise, because an effect may return only a cleanup function or nothing.
  useEffect(() => void loadAgain(), [loadAgain])
  const opened = load.status === 'ok' ? load : null
  const what = 'dock' in target ? target.title : target.path
  return (
    <Panel
      label="Document"
      isWhole
      head={
        <FileHead
          name={shown.title || opened?.title || ('dock' in target ? what : lastSegment(what))}
          rawUrl={opened && shown.isOpened ? opened.rawUrl : null}
          {...(opened && { savedAs: opened.rel })}
          onClose={onClose}
        />
      }
    >
      {load.status === 'loading' && <FileNote>Reading from the {computerWord}…</FileNote>}
      {load.status === 'offline' && <Offline what={what} onRetry={loadAgain} />}
      {load.status !== 'ok' && 'message' in load && <Refused refusal={load} what={what} />}
      {opened && (
        <OpenDocument
          opened={opened}
          sessionId={target.sessionId}
          onShown={setShown}
          onLost={() => setLoad({ status: 'offline' })}
          onRetry={loadAgain}
          onOpenFile={onOpenFile}
          onOpenChat={onOpenChat}
        />
      )}
    </Panel>
  )
}

const NOTICE_MS = 8000

interface OpenDocumentProps
  extends Pick<PhoneDocPanelProps, 'onOpenFile' | 'onOpenChat'>,
    Pick<PhoneDocFrameProps, 'onLost' | 'onRetry'> {
  opened: PhoneDocOpened
  sessionId: string | null
  onShown(shown: { title: string; isOpened: boolean }): void
}

function OpenDocument({ opened, sessionId, onShown, ...props }: OpenDocumentProps) {
  const { rel, storeKey } = opened
  // Begins as the opened page and follows each doc-ready after that. Comments and kept state are
  // filed under this name.
  const [page, setPage] = useState(rel)
  const [missing, setMissing] = useState(0)
  const [isUnkept, setIsUnkept] = useState(false)
  const [hasNoSession, setHasNoSession] = useState(false)
  const [sheet, setSheet] = useState<{ comment: string } | { link: string } | null>(null)
  const [notice, setNotice] = useState<{ text: string; sessionId: string } | null>(null)
  // A newer notice clears the older one's timer, so it gets its full eight seconds.
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(setNotice, NOTICE_MS, null)
    return () => clearTimeout(timer)
  }, [notice])

  // Messages about the page itself are handled first, even while a sheet is open. The rest ask for
  // something to be opened and are dropped while a sheet is up, so the page can't swap what the
  // person is looking at.
  const hear = (message: PhoneDocMessage) => {
    switch (message.type) {
      case 'doc-ready': {
        // The same name can be spelled in two ways in Unicode: "é" is one code point or "e" with
        // an accent after it. NFC makes them equal, as docStoreKey does for its keys.
        const next = message.path.normalize('NFC')
        // The count belongs to one page, so another page starts again from zero.
        if (next !== page) setMissing(0)
        setPage(next)
        return onShown({ title: message.title, isOpened: next === rel })
      }
      case 'doc-store':
        // Uses the page of the last doc-ready, which is why a page must have announced itself
        // before its state is filed under its name. keepDocStore answers false when the value is
        // too large or the storage fails, and the note then shows until a later write succeeds.
        return setIsUnkept(!keepDocStore(docStoreKey(storeKey, page), message.value))
      case 'doc-missing':
        return setMissing(message.count)
    }
    if (sheet) return
    if (message.type === 'doc-comment') {
      // With a document at "/d/k/report.html" and a displayRoot of "~/notes", a mention of
      // "/d/k/a.png" becomes "~/notes/a.png", with or without this page's origin before it. The
      // first line then names "~/notes/report.html".
      setSheet({ comment: composeComment(opened, page, message.text, location.origin) })
    } else if (message.type === 'doc-link') setSheet({ link: message.url })
    else if (sessionId) props.onOpenFile(sessionId, message.path)
    else setHasNoSession(true)
  }
  const notes = [
    missing > 0 &&
      `${missing} ${missing === 1 ? 'image or file' : 'images or files'} did not load: outside this folder or on the web.`,
    isUnkept && 'These comments are too long to keep on this phone: send them before closing.',
    hasNoSession && 'That link opens from a chat, and this report has no session.',
  ].filter(Boolean)
  return (
    <>
      {notes.length > 0 && (
        <p className={styles.note} role="status">
          {notes.join(' ')}
        </p>
      )}
      <PhoneDocFrame
        opened={opened}
        isInert={sheet !== null}
        onMessage={hear}
        onLost={props.onLost}
        onRetry={props.onRetry}
      />
      {notice && !sheet && (
        <div className={styles.notice} role="status">
          {notice.text}
          <Button onClick={() => props.onOpenChat(notice.sessionId)}>Open chat</Button>
        </div>
      )}
      {sheet && 'comment' in sheet && (
        <DocSendSheet
          text={sheet.comment}
          target={opened.target}
          onCancel={() => setSheet(null)}
          onOpenChat={props.onOpenChat}
          onDone={(text, target) => {
            setSheet(null)
            setNotice({ text, sessionId: target.id })
          }}
        />
      )}
      {sheet && 'link' in sheet && <DocLinkSheet url={sheet.link} onCancel={() => setSheet(null)} />}
    </>
  )
}

interface PhoneDocFrameProps {
  opened: PhoneDocOpened
  /** Something lies over it. */
  isInert: boolean
  onMessage(message: PhoneDocMessage): void
  /** The line broke before the page came. */
  onLost(): void
  onRetry(): void
}

/** So long after a page, what it tells may come. */
const TOLD_MS = 1000

/** A page that came up without what the phone keeps for it is loaded once more, with it. */
function PhoneDocFrame({ opened, isInert, onMessage, onLost, onRetry }: PhoneDocFrameProps) {
  const { url, rel, storeKey, title } = opened
  const frame = useRef<HTMLIFrameElement>(null)
  // A ref and not state: nothing is drawn from it, and the very next message must already see the
  // change.
  const isReloading = useRef(false)
  // Worked out once, because the seed is part of the address. If each render read the store again,
  // every saved change would give the iframe a new src and load the page anew.
  const [address] = useState(() => frameAddress(url, readDocStore(docStoreKey(storeKey, rel))))
  /** The browser's own page about a broken line tells nothing. */
  const [state, setState] = useState<'awaited' | 'silent' | 'there'>('awaited')
  // An effect event sees the newest props at each message, without the listener having to be
  // removed and added again.
  const hear = useEffectEvent((message: PhoneDocMessage) => {
    setState('there')
    if (message.type === 'doc-ready') {
      // A page that says it was seeded needs nothing more. Otherwise the store is asked under the
      // path that the page reports, which also covers pages reached by a link within the document.
      const seed = message.seeded ? '' : readDocStore(docStoreKey(storeKey, message.path))
      if (seed) {
        // The reload is already on its way, so another unseeded doc-ready must not start a second
        // one.
        if (isReloading.current) return
        isReloading.current = true
        // Each part of the path is encoded by itself, so the slashes stay: next to
        // "/d/k/index.html", the path "a b/c.html" gives "/d/k/a%20b/c.html". The seed follows in
        // the fragment, together with the page's own hash if it had one.
        const next = frameAddress(pageAddress(url, message.path), seed, message.hash)
        // Replacing leaves no entry in the history, so going back doesn't lead to the page without
        // its state.
        frame.current!.contentWindow!.location.replace(next)
        return
      }
      // A doc-ready that needs no reload ends the wait, and what the page stores is passed on
      // again.
      isReloading.current = false
    }
    // Without its state, the page would write over it.
    if (message.type === 'doc-store' && isReloading.current) return
    onMessage(message)
  })
  const [isStopped, setIsStopped] = useState(false)
  // Once the frame is stopped, the listener is gone until the person asks to see the page again.
  // The stop is flushed at once, so the iframe leaves the page before the callback returns.
  useEffect(() => {
    if (isStopped) return
    // The window is looked up at each message, because the iframe may not be mounted yet or may be
    // a new one.
    return hearFrame(
      ({ source, origin }) => fromDocFrame(source, origin, frame.current?.contentWindow),
      data => {
        const message = parseDocMessage(data)
        if (message) hear(message)
      },
      () => flushSync(() => setIsStopped(true)),
    )
  }, [isStopped])
  const isThere = state === 'there'
  const retry = useEffectEvent(onRetry)
  // While the page is awaited, a returning connection loads the document again. Once the page is
  // there this ends, so a short break in the line doesn't throw away what the person is reading.
  useEffect(() => (isThere ? undefined : onConnectionReturn(() => retry())), [isThere])
  const lose = useEffectEvent(onLost)
  // A load event without any message moves "awaited" to "silent". If a message comes within the
  // second, the state becomes "there" and the cleanup stops the timer. If none comes, the document
  // counts as lost and the panel offers a retry.
  useEffect(() => {
    if (state !== 'silent') return
    const timer = setTimeout(() => lose(), TOLD_MS)
    return () => clearTimeout(timer)
  }, [state])
  // This return must stay below all the hooks, since React needs them in the same order on every
  // render.
  if (isStopped) return <StoppedPage reason="flood" onShowAgain={() => setIsStopped(false)} />
  return (
    <>
      {!isThere && <FileNote>Reading from the {computerWord}…</FileNote>}
      <iframe
        ref={frame}
        className={classes(styles.frame, !isThere && styles.isAwaited)}
        src={address}
        title={title}
        sandbox={DOCUMENT_SANDBOX}
        allow={FRAME_DENIALS}
        referrerPolicy="no-referrer"
        inert={isInert}
        onLoad={() => setState(state => (state === 'awaited' ? 'silent' : state))}
      />
    </>
  )
}
