/*
 * Shows one file in a dialog, as a page, a picture, drawn Markdown or numbered text. FilePreview
 * sorts the path into one of these kinds and holds the choice between drawn and source. Head shows
 * the controls, and the body goes to HtmlDocView for pages and to FileBody for the rest. A drawn
 * page puts its guard into leaveGuard; closing, switching to the source and moving side by side go
 * through ask, which lets that guard hold them back while typed comments would be lost.
 */
import { CodeXml, Columns2, FileText, Globe, Image, X } from 'lucide-react'
import { type KeyboardEvent, useRef, useState } from 'react'
import { BROWSER_PAGE_EXTENSIONS, fileExtension } from '../../../../shared/text/file-paths'
import { Markdown } from '../../chat/markdown/markdown'
import type { LeaveGuard } from '../../model/split/doc-panes'
import { hasPrimaryModifier } from '../../shortcuts/platform-keys'
import { Button, IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { Dialog } from '../../ui/layers/dialog'
import { PathWords } from '../../ui/path-words'
import { FileLines } from '../code/file-lines'
import { getLanguageFromPath, isImageFile } from '../code/languages'
import { HtmlDocView } from '../documents/html-doc-view'
import { SourceChoice } from '../documents/source-choice'
import { ZOOM_SCOPE } from '../documents/zoom'
import { Problem, Waiting } from '../place'
import { useFile } from '../use-file'
import { KeyHint, ViewerFoot } from '../viewer'
import styles from './file-preview.module.css'
import { PreviewResizeHandles, useResizablePreview } from './resizing'

/**
 * `.markdown` is here but not in languages.ts, so the source of such a file is shown without
 * colours.
 */
const MARKDOWN_NAME = /\.(?:md|mdx|markdown)$/i
/**
 * `/home/me/app/docs/a.md` stands in the head as `app/docs/a.md` when no relativePath is given.
 */
const SHOWN_SEGMENTS = 3

interface FilePreviewProps {
  onClose(): void
  filePath: string
  /** As it stands in the head. */
  relativePath?: string
  /** From 1. */
  line?: number
  onOpenInEditor?(): void
  /** Draws Markdown as it is meant, not only as text. */
  renderMarkdown?: boolean
  /** Puts the document into a pane beside the session. */
  onSideBySide?(source: boolean): void
  /** Why that can't be done now. */
  sideBySideBlocked?: string | null
  onOpenInBrowser(): void
  /** Shows another document, to which a link leads. */
  onNavigate?(path: string): void
}

/** One file over the window, for a look. */
export function FilePreview(props: FilePreviewProps) {
  const { filePath, line, renderMarkdown = false, onClose, onOpenInEditor, onOpenInBrowser } = props
  const isPage = BROWSER_PAGE_EXTENSIONS.has(fileExtension(filePath))
  const isDrawable = isPage || (renderMarkdown && MARKDOWN_NAME.test(filePath))
  const isImage = !isPage && isImageFile(filePath)
  // Names the file and line that a choice was made for. After a link to another file it no longer
  // matches, and the starting value counts again.
  const of = `${filePath} ${line}`
  const [shown, setShown] = useState({ of, source: line !== undefined })
  const source = !isDrawable || (shown.of === of ? shown.source : line !== undefined)

  const leaveGuard = useRef<LeaveGuard | null>(null)
  // Nothing fills the slot for text, pictures or a page's source, so there the action runs at
  // once.
  const ask: LeaveGuard = (action, verb) => (leaveGuard.current ? leaveGuard.current(action, verb) : action())
  const close = () => ask(onClose)
  const content = useRef<HTMLDivElement>(null)
  const { style, ...resizing } = useResizablePreview(content)

  const takeKey = (event: KeyboardEvent) => {
    // On a button or link, Space and Enter press that one and mustn't also close the preview or
    // open the file.
    const isButton = event.target instanceof HTMLElement && event.target.closest('button, a')
    // A held key counts once, and an Enter that belongs to an input method's composition isn't a
    // command.
    if (event.repeat || event.nativeEvent.isComposing || isButton) return
    // Enter with the modifier has to be tested before plain Enter, which opens the file. Other
    // keys return before preventDefault and keep their own effect.
    if (event.key === ' ' || (event.key === 'Enter' && hasPrimaryModifier(event))) close()
    else if (event.key !== 'Enter') return
    else if (isPage) onOpenInBrowser()
    else onOpenInEditor?.()
    event.preventDefault()
  }
  return (
    <Dialog label="File Preview" className={styles.layer} onDismiss={close}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: takes the keys of the whole preview */}
      <div
        ref={content}
        className={classes(styles.preview, isPage && styles.page)}
        style={style}
        tabIndex={-1}
        data-autofocus
        data-file-preview
        onKeyDown={takeKey}
        {...ZOOM_SCOPE}
      >
        <PreviewResizeHandles {...resizing} />
        <Head
          {...props}
          isPage={isPage}
          isImage={isImage}
          source={isDrawable ? source : null}
          onSource={next => {
            const show = () => setShown({ of, source: next })
            // Only the step from drawn to source takes a page away, so only that one asks.
            if (next && !source) ask(show, 'switch')
            else show()
          }}
          onSideBySide={props.onSideBySide && (() => ask(() => props.onSideBySide?.(source)))}
          onClose={close}
          // The keyboard comes back from the document.
          onPressed={() => content.current?.focus()}
        />
        <div className={styles.body}>
          {isPage ? (
            <HtmlDocView
              path={filePath}
              line={line}
              source={source}
              onNavigate={props.onNavigate}
              leaveGuard={leaveGuard}
            />
          ) : (
            <FileBody key={of} path={filePath} line={line} isImage={isImage} source={source} />
          )}
        </div>
        <ViewerFoot>
          <KeyHint keys="Space">Close</KeyHint>
          {(isPage || onOpenInEditor) && (
            <KeyHint keys="Enter">{isPage ? 'Open in browser' : 'Open'}</KeyHint>
          )}
          {isPage && !source && <span>Sandboxed · no network</span>}
        </ViewerFoot>
      </div>
    </Dialog>
  )
}

/**
 * onSideBySide is declared anew without its argument: FilePreview fills in the current source and
 * asks the guard first. It passes this and onClose after the spread props, so that the guarded
 * ones win.
 */
interface HeadProps extends Omit<FilePreviewProps, 'onSideBySide'> {
  isPage: boolean
  isImage: boolean
  /** Null where there is only one way to see it. */
  source: boolean | null
  onSource(source: boolean): void
  onSideBySide?(): void
  /**
   * Keys pressed in the framed page don't reach takeKey; a press on the head moves the focus back
   * to the preview.
   */
  onPressed(): void
}

function Head(props: HeadProps) {
  const { filePath, relativePath, line, isPage, isImage, source, onSideBySide, sideBySideBlocked } = props
  const Icon = isImage ? Image : FileText
  return (
    <header className={styles.head} onPointerDown={props.onPressed}>
      <Icon size={16} />
      <PathWords
        path={relativePath ?? filePath.split('/').filter(Boolean).slice(-SHOWN_SEGMENTS).join('/')}
        className={styles.path}
        title={filePath}
      >
        {line !== undefined && !isImage && <span className={styles.line}>:{line}</span>}
      </PathWords>
      {source !== null && <SourceChoice source={source} onChange={props.onSource} />}
      {isPage && onSideBySide && (
        <Button
          kind="quiet"
          size="small"
          icon={<Columns2 size={14} />}
          disabled={Boolean(sideBySideBlocked)}
          title={sideBySideBlocked ?? 'Side by side — open it as a pane next to this session'}
          onClick={onSideBySide}
        >
          Side by side
        </Button>
      )}
      {isPage && (
        <Button
          kind="quiet"
          size="small"
          icon={<Globe size={14} />}
          title="Open in browser — see it as a page"
          onClick={props.onOpenInBrowser}
        >
          Browser
        </Button>
      )}
      {props.onOpenInEditor && (
        <IconButton title="Open in Editor (Enter)" onClick={props.onOpenInEditor}>
          <CodeXml size={16} />
        </IconButton>
      )}
      <IconButton title="Close (Esc or Space)" onClick={props.onClose}>
        <X size={16} />
      </IconButton>
    </header>
  )
}

interface FileBodyProps {
  path: string
  line: number | undefined
  isImage: boolean
  source: boolean
}

/**
 * The owner's key makes this anew for each file and line, so isDamaged doesn't carry over from
 * another picture.
 */
function FileBody({ path, line, isImage, source }: FileBodyProps) {
  const file = useFile(path, isImage ? 'image' : 'text')
  const [isDamaged, setIsDamaged] = useState(false)
  if (isDamaged) return <Problem>This picture can't be drawn. It may be damaged.</Problem>
  if (!file) return <Waiting />
  if ('problem' in file) return <Problem>{file.problem}</Problem>
  // Pictures are handled before source is looked at, because for them it is true as well.
  if ('image' in file) {
    return (
      <div className={styles.image}>
        <img src={file.image} alt={path} onError={() => setIsDamaged(true)} />
      </div>
    )
  }
  // Only Markdown gets here with source false: pages are drawn by HtmlDocView, and for other files
  // source is true.
  if (!source) {
    return (
      <div className={styles.text}>
        <Markdown text={file.text} />
      </div>
    )
  }
  return <FileLines text={file.text} language={getLanguageFromPath(path)} line={line} />
}
