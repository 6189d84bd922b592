/*
 * Shows an HTML file either in a sandboxed frame or as coloured text, and holds back what would
 * throw away typing in the framed page. HtmlDocView chooses between HtmlSource and HtmlFrame, and
 * their keys make a new path start with fresh state. In HtmlFrame the page's messages report
 * whether it is dirty and which link was followed. The dirty flag then decides whether a file
 * change reloads the page, and whether the guard runs an action or first puts up LeaveBar.
 * useGuardIn lends that guard to the owner through a ref.
 */
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import {
  DOC_PREVIEW_MESSAGE,
  DOC_RELOAD_MESSAGE,
  DOCUMENT_SANDBOX,
  type DocPreviewMessage,
  type DocPreviewResult,
} from '../../../../shared/documents'
import { FramedPage } from '../../frames/framed-page'
import type { LeaveGuard } from '../../model/split/doc-panes'
import { isMac } from '../../ui/mac'
import { nextDocZoom } from '../../ui/zoom-steps'
import { FileLines } from '../code/file-lines'
import { Problem, Waiting } from '../place'
import { useFile, useFileChanges } from '../use-file'
import styles from './html-doc-view.module.css'
import { LeaveBar, NewerBar } from './leave-bar'
import { docPreviewSibling } from './sibling'
import { keepZoom, takeZoomKeys, zoomOf } from './zoom'

export type GuardSlot = RefObject<LeaveGuard | null>

interface HtmlFrameProps {
  path: string
  /** Shows another document, to which a link leads. */
  onNavigate?(path: string): void
  /** The person has turned to the document. */
  onFrameFocus?(): void
  /** Is asked before the document goes. */
  leaveGuard?: GuardSlot
}

interface HtmlDocViewProps extends HtmlFrameProps {
  line?: number
  source: boolean
}

/** A page on the disk: drawn, or as its text. */
export const HtmlDocView = ({ line, source, ...frame }: HtmlDocViewProps) =>
  source ? (
    <HtmlSource key={`${frame.path} ${line}`} path={frame.path} line={line} />
  ) : (
    <HtmlFrame key={frame.path} {...frame} />
  )

function HtmlSource({ path, line }: { path: string; line?: number }) {
  const [version, setVersion] = useState(0)
  useFileChanges(path, () => {
    setVersion(version + 1)
    return true
  })
  const file = useFile(path, 'text', version)
  if (!file) return <Waiting />
  if (!('text' in file)) return <Problem>{'problem' in file ? file.problem : 'Failed to read file'}</Problem>
  return (
    <div className={styles.source}>
      <FileLines text={file.text} language="html" line={line} />
    </div>
  )
}

function HtmlFrame({ path, onNavigate, onFrameFocus, leaveGuard }: HtmlFrameProps) {
  const opened = useOpenDocument(path)
  // A ref, since file changes and guards need the present value and nothing is drawn from it.
  const isDirty = useRef(false)
  /** Says something to the page in the frame. */
  const tell = useRef<(message: unknown) => void>(() => {})
  const [hasNewer, setHasNewer] = useState(false)
  // Goes over the answer function of the page's latest message; until the page has sent one, tell
  // does nothing.
  const reload = () => {
    setHasNewer(false)
    tell.current(DOC_RELOAD_MESSAGE)
  }
  useFileChanges(path, () => {
    // Reloading a dirty page would lose what was typed, so the person is only told of the newer
    // version.
    if (isDirty.current) setHasNewer(true)
    else reload()
    return !isDirty.current
  })
  const [leaving, setLeaving] = useState<Parameters<LeaveGuard> | null>(null)
  const guard: LeaveGuard = (action, verb = 'close') => {
    // A second request while the bar is up takes the bar away and runs neither action: asking to
    // close twice in a row leaves the document open.
    if (leaving) setLeaving(null)
    else if (isDirty.current) setLeaving([action, verb])
    else action()
  }
  useGuardIn(leaveGuard, guard)

  const hear = (message: unknown, answer: (message: unknown) => void) => {
    tell.current = answer
    const { type, dirty, open } = (message ?? {}) as Partial<
      Record<keyof DocPreviewMessage | 'dirty' | 'open', unknown>
    >
    if (type !== DOC_PREVIEW_MESSAGE) return
    // dirty is taken in before the link, so a message with both is guarded by its own state.
    if (typeof dirty === 'boolean') isDirty.current = dirty
    // open can be of any type; docPreviewSibling gives null for whatever doesn't name an HTML file
    // in this folder or below.
    const sibling = docPreviewSibling(path, open)
    if (sibling && onNavigate) guard(() => onNavigate(sibling), 'switch')
  }
  return (
    <div className={styles.document}>
      {!opened && <Waiting />}
      {opened?.status === 'refused' && <Problem>{opened.message}</Problem>}
      {opened?.status === 'ok' && (
        <ZoomedFrame path={path} url={opened.url} onMessage={hear} onTurnedTo={() => onFrameFocus?.()} />
      )}
      {hasNewer && !leaving && <NewerBar onShow={() => guard(reload, 'switch')} />}
      {leaving && (
        <LeaveBar
          verb={leaving[1] ?? 'close'}
          onKeep={() => setLeaving(null)}
          onLeave={() => {
            setLeaving(null)
            leaving[0]()
          }}
        />
      )}
    </div>
  )
}

/** Null until it is known. */
function useOpenDocument(path: string): DocPreviewResult | null {
  const [opened, setOpened] = useState<DocPreviewResult | null>(null)
  useEffect(() => {
    // An answer that comes after the path changed or the frame went is dropped.
    let isWanted = true
    window.api
      .openDocPreview(path)
      .catch(({ message }: Error) => ({ status: 'refused', reason: 'not_found', message }) as const)
      .then(result => isWanted && setOpened(result))
    return () => {
      isWanted = false
    }
  }, [path])
  return opened
}

function useGuardIn(slot: GuardSlot | undefined, guard: LeaveGuard): void {
  const ask = useEffectEvent(guard)
  useEffect(() => {
    if (!slot) return
    // The wrapper stays the same while ask runs the guard of the latest render, so the slot isn't
    // refilled on each render.
    const own: LeaveGuard = (...asked) => ask(...asked)
    slot.current = own
    return () => {
      // A guard that another frame has put there meanwhile stays.
      if (slot.current === own) slot.current = null
    }
  }, [slot])
}

interface ZoomedFrameProps {
  path: string
  url: string
  onMessage(message: unknown, answer: (message: unknown) => void): void
  onTurnedTo(): void
}

function ZoomedFrame({ path, ...frame }: ZoomedFrameProps) {
  const [zoom, setZoom] = useState(() => zoomOf(path))
  const place = useRef<HTMLDivElement>(null)
  // Reads the zoom of the latest render, which lets the effect below register once.
  const zoomWith = useEffectEvent((key: string) => {
    const next = nextDocZoom(zoom, key) ?? zoom
    keepZoom(path, next)
    setZoom(next)
  })
  useEffect(() => takeZoomKeys(place.current!, key => zoomWith(key)), [])
  // At zoom 2 the frame is laid out at 50% and scaled by 2, so it still fills its place.
  const size = `${100 / zoom}%`
  return (
    <div ref={place} className={styles.frame}>
      <FramedPage
        title={path.slice(path.lastIndexOf('/') + 1)}
        sandbox={DOCUMENT_SANDBOX}
        style={zoom === 1 ? undefined : { width: size, height: size, transform: `scale(${zoom})` }}
        {...frame}
      />
      {zoom !== 1 && (
        <button
          type="button"
          className={styles.zoom}
          title={`Zoom — ${isMac ? '⌘0' : 'Ctrl+0'} or click for 100%`}
          onClick={() => {
            keepZoom(path, 1)
            setZoom(1)
          }}
        >
          {Math.round(zoom * 100)}%
        </button>
      )}
    </div>
  )
}
