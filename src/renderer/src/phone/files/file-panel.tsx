/*
 * Asks the computer for one file of a session and shows what comes back: a picture, text, a
 * download link or the reason why there is none. One load state decides the body, and it is
 * replaced whole with each request. Text goes on to a view that is either rendered Markdown or
 * numbered code, and long code is drawn one stretch at a time. The head and the notes are exported
 * for use outside this panel.
 */
import { ChevronLeft, Download, FileQuestionMark, ShieldAlert } from 'lucide-react'
import {
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { PHONE_API } from '../../../../shared/phone/api'
import type { PhoneFileInfo, PhoneFileRefusal } from '../../../../shared/phone/files'
import { countLines, LINE_ELEMENT_LIMIT } from '../../chat/markdown/colouring'
import { HighlightedCode } from '../../chat/markdown/highlighted-code'
import { languageForFence } from '../../chat/markdown/languages'
import { Markdown } from '../../chat/markdown/markdown'
import { Button, IconButton } from '../../ui/button'
import { Segments } from '../../ui/choices'
import { computerWord } from '../../ui/mac'
import { Panel } from '../panels/panel'
import { askFor } from '../requests/client'
import { onceAnswering } from '../requests/page-return'
import styles from './file-panel.module.css'
import { formatSize, formatTime, lastSegment, nextStretch, stretchOf, stretchStart } from './file-words'

export interface PhoneFileTarget {
  sessionId: string
  path: string
  /** From 1. */
  line?: number
}

type Load = PhoneFileInfo | PhoneFileRefusal | { status: 'loading' | 'offline' | 'damaged' }

/**
 * This never rejects. A failed request and an answer with any status but 'ok' or 'refused' both
 * come back as 'offline', so callers can put the result straight into state.
 */
async function fetchFile({ sessionId, path }: PhoneFileTarget): Promise<Load> {
  const query = new URLSearchParams({ session: sessionId, path })
  try {
    const answer = await askFor<Load>(`${PHONE_API.file}?${query}`)
    return answer.status === 'ok' || answer.status === 'refused' ? answer : { status: 'offline' }
  } catch {
    return { status: 'offline' }
  }
}

/** A file of the Mac that a chat names. */
export function PhoneFilePanel({ target, onClose }: { target: PhoneFileTarget; onClose(): void }) {
  const [load, setLoad] = useState<Load>({ status: 'loading' })
  // This only ends the "Reading…" in the foot of a picture; the img itself is mounted as soon as
  // the file's details are there.
  const [isDrawn, setIsDrawn] = useState(false)
  // The identity changes only with the target object. The effect below and the waiting in Offline
  // both depend on it, so a target built anew on each render would start a request each time.
  const loadAgain = useCallback(async () => {
    // Going back to 'loading' unmounts the old body, so a text view begins afresh after a reload.
    setLoad({ status: 'loading' })
    setLoad(await fetchFile(target))
  }, [target])
  // The void drops the promise, as React takes what an effect returns for its cleanup.
  useEffect(() => void loadAgain(), [loadAgain])
  /** If the computer still answers, it was the picture's fault. */
  const pictureFailed = async () => {
    // The error event of an img gives no reason, so the file is asked for once more: 'ok' now
    // means the picture is at fault, while a refusal or silence is shown as such.
    const again = await fetchFile(target)
    setLoad(again.status === 'ok' ? { status: 'damaged' } : again)
  }
  // Narrows the state once, so that everything below can test info.kind alone.
  const info = load.status === 'ok' ? load : null
  return (
    <Panel
      label="File"
      isWhole
      head={
        <FileHead
          name={info?.name ?? lastSegment(target.path)}
          rawUrl={info && info.kind !== 'download' ? info.rawUrl : null}
          onClose={onClose}
        />
      }
    >
      {load.status === 'loading' && <FileNote>Reading from the {computerWord}…</FileNote>}
      {load.status === 'offline' && <Offline what={target.path} onRetry={loadAgain} />}
      {load.status === 'damaged' && (
        <FileNote>
          <strong>This picture can’t be drawn</strong>
          <p>It may be damaged.</p>
        </FileNote>
      )}
      {load.status === 'refused' && <Refused refusal={load} what={target.path} />}
      {info?.kind === 'image' && (
        <div className={styles.picture}>
          <img src={info.rawUrl} alt={info.name} onLoad={() => setIsDrawn(true)} onError={pictureFailed} />
        </div>
      )}
      {info?.kind === 'download' && <DownloadBody info={info} />}
      {(info?.kind === 'text' || info?.kind === 'html') && <TextBody info={info} line={target.line} />}
      {info && info.kind !== 'download' && (
        <footer className={styles.foot}>
          {formatSize(info.size)} · {formatTime(info.modifiedAt)}
          {info.kind === 'image' && !isDrawn && ' · Reading…'}
        </footer>
      )}
    </Panel>
  )
}

interface FileHeadProps {
  name: string
  /** Null while there is nothing to save. */
  rawUrl: string | null
  /** Under which name it is saved. */
  savedAs?: string
  onClose(): void
}

/**
 * The link appends '&download=1', so rawUrl must already hold a query. The panel passes null for
 * files that can only be downloaded, because their body has a link of its own.
 */
export const FileHead = ({ name, rawUrl, savedAs = name, onClose }: FileHeadProps) => (
  <>
    <IconButton title="Back to the chat" onClick={onClose}>
      <ChevronLeft size={24} />
    </IconButton>
    <h2 className="truncate">{name}</h2>
    {rawUrl && (
      <a
        className={styles.save}
        href={`${rawUrl}&download=1`}
        download={savedAs}
        aria-label={`Download ${savedAs}`}
      >
        <Download size={20} />
      </a>
    )}
  </>
)

export const FileNote = ({ children }: { children: ReactNode }) => (
  <div className={styles.note}>{children}</div>
)

export function Offline({ what, onRetry }: { what: string; onRetry(): void }) {
  // What onceAnswering returns serves as the effect's cleanup, run when the note goes away or
  // onRetry changes. Callers should therefore pass an onRetry that stays the same between renders.
  useEffect(() => onceAnswering(onRetry), [onRetry])
  return (
    <FileNote>
      <strong>The {computerWord} is not answering</strong>
      <p>{what}</p>
      <Button onClick={onRetry}>Retry</Button>
    </FileNote>
  )
}

interface RefusedProps {
  refusal: Pick<PhoneFileRefusal, 'reason' | 'message'>
  what: string
}

export function Refused({ refusal: { reason, message }, what }: RefusedProps) {
  const Icon = reason === 'protected' ? ShieldAlert : FileQuestionMark
  return (
    <FileNote>
      <Icon size={32} strokeWidth={1.5} />
      <strong>{message}</strong>
      <p>{what}</p>
    </FileNote>
  )
}

/**
 * A null draws nothing, so a file held back for its type shows just its size and the link.
 */
const WHY_NOT_SHOWN = {
  type: null,
  binary: 'Not a text file.',
  too_large_to_preview: 'Too large to show here.',
}

const DownloadBody = ({ info }: { info: Extract<PhoneFileInfo, { kind: 'download' }> }) => (
  <FileNote>
    <b className={styles.size}>{formatSize(info.size)}</b>
    {WHY_NOT_SHOWN[info.why]}
    <a className={styles.download} href={`${info.rawUrl}&download=1`} download={info.name}>
      <Download size={18} /> Download
    </a>
    <small>Saved by this phone’s browser</small>
  </FileNote>
)

type TextInfo = Extract<PhoneFileInfo, { kind: 'text' | 'html' }>
const MARKDOWN_NAME = /\.(?:md|mdx|markdown)$/i

/**
 * Markdown opens rendered unless a line is wanted, since only the source has numbered rows to jump
 * to. A file of kind 'html' has no switch and is shown as source. The choice is made at mount, so
 * a later change of props doesn't move it.
 */
function TextBody({ info, line }: { info: TextInfo; line: number | undefined }) {
  const { kind, name, content, language, maskedValues } = info
  const isMarkdown = kind === 'text' && MARKDOWN_NAME.test(name)
  const [isRendered, setIsRendered] = useState(isMarkdown && line === undefined)
  const body = useRef<HTMLDivElement>(null)
  /** How far down the text was read in the other view, from 0 to 1. */
  const readTo = useRef<number | null>(null)
  const change = (view: string) => {
    // Measure before the state changes, because the other view replaces this element. Scrolled to
    // 300 in a body 1600 high with 400 visible, the share is 300 / 1200 = 0.25. The floor of 1
    // keeps a text that fits the screen from dividing by zero.
    const { scrollTop, scrollHeight, clientHeight } = body.current!
    readTo.current = scrollTop / Math.max(1, scrollHeight - clientHeight)
    setIsRendered(view === 'rendered')
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the other view has a body of its own
  useLayoutEffect(() => {
    // With a share of 0.25, a new body 2800 high with 400 visible is scrolled to 600. A child's
    // layout effects run before its parent's, so this overrides the scrolling in CodeBody. On the
    // first mount nothing was noted, and the jump to the wanted line stands.
    const { scrollHeight, clientHeight } = body.current!
    if (readTo.current !== null) body.current!.scrollTop = readTo.current * (scrollHeight - clientHeight)
  }, [isRendered])
  return (
    <>
      {isMarkdown && (
        <div className={styles.views}>
          <Segments
            label="Rendered or source"
            value={isRendered ? 'rendered' : 'source'}
            choices={[
              { value: 'rendered', label: 'Rendered' },
              { value: 'source', label: 'Source' },
            ]}
            onChange={change}
          />
        </div>
      )}
      {maskedValues > 0 && (
        <p className={styles.masked}>
          {maskedValues} {maskedValues === 1 ? 'value' : 'values'} hidden
        </p>
      )}
      {isRendered ? (
        <div ref={body} className={styles.rendered}>
          <Markdown text={content} />
        </div>
      ) : (
        <CodeBody body={body} content={content} language={language ?? ''} line={line} />
      )}
    </>
  )
}

interface CodeBodyProps {
  body: RefObject<HTMLDivElement | null>
  content: string
  language: string
  line: number | undefined
}

/** Long files come in stretches: a phone can't draw so many lines. */
function CodeBody({ body, content, language, line }: CodeBodyProps) {
  // Null marks a file short enough to be drawn whole. The split is kept between renders, since it
  // goes through the entire text.
  const lines = useMemo(
    () => (countLines(content) > LINE_ELEMENT_LIMIT ? content.split('\n') : null),
    [content],
  )
  // The first stretch is the one that holds the wanted line: 12,345 starts at index 10,000. The
  // initializer runs at mount only, and after that the two buttons move the start.
  const [start, setStart] = useState(() => (lines ? stretchStart(line, lines.length) : 0))
  // A short file takes the same shape as a stretch, so the drawing below needs no second case.
  // Here start counts from 1, while the state above counts from 0.
  const stretch = lines
    ? stretchOf(lines, start)
    : { text: content, start: 1, hasEarlier: false, hasLater: false }
  // biome-ignore lint/correctness/useExhaustiveDependencies: another stretch has other rows
  useLayoutEffect(() => {
    const rows = body.current!.querySelectorAll('.hl-line')
    const target = line === undefined ? undefined : rows[line - stretch.start]
    target?.setAttribute('data-target', '')
    if (target) target.scrollIntoView({ block: 'center' })
    else body.current!.scrollTop = 0
    // The mark is set by hand, outside what React tracks, so it must be taken off by hand before
    // another row gets it.
    return () => target?.removeAttribute('data-target')
  }, [content, start, line])
  return (
    <div ref={body} className={styles.code} style={{ counterReset: `line ${stretch.start - 1}` }}>
      {stretch.hasEarlier && <Button onClick={() => setStart(nextStretch(start, -1))}>Earlier lines</Button>}
      <HighlightedCode code={stretch.text} language={languageForFence(language)} />
      {stretch.hasLater && <Button onClick={() => setStart(nextStretch(start, 1))}>Later lines</Button>}
    </div>
  )
}
