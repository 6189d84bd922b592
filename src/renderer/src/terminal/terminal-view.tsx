import type { Terminal } from '@xterm/xterm'
import { ArrowDownToLine, ArrowUpToLine } from 'lucide-react'
import {
  type DragEvent,
  type MouseEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import type { ScreenHintSettings } from '../../../shared/records/settings'
import { cleanTerminalText } from '../../../shared/text/terminal-input'
import { handleOpenInEditor, openInEditor, revealInFinder } from '../open-outside'
import { IconButton } from '../ui/button'
import { classes } from '../ui/classes'
import { bringsFiles, dropTarget } from '../ui/drop-target'
import { computerWord, isMac } from '../ui/mac'
import { showToast } from '../ui/notices/toast'
import over from '../ui/over-session.module.css'
import type { ObservedStatus } from './agents/hidden-status'
import { pathsForShell } from './dropped-files'
import { useTurnToOpen } from './opening-turns'
import { onTerminalKilled, onTerminalRequests } from './page-events'
import { joinedPathForCopy, selectedPathCandidates } from './paths/wrapped-paths'
import { filesElsewhere, SelectionMenu, type TerminalSelection } from './selection-menu'
import { SessionTerminal } from './session-terminal'
import { useTellSight } from './sight'
import styles from './terminal-view.module.css'
import { useHiddenStatus } from './use-hidden-status'
import { useTerminalLinks } from './use-terminal-links'

export interface TerminalKeyboardSettings {
  /** Keys that scroll to the top and the bottom; on when missing. */
  scrollShortcuts?: boolean
  /** Two buttons over the terminal that do the same; on when missing. */
  showScrollButtons?: boolean
}

export interface TerminalViewProps {
  /** The session's id, which is also its terminal's. */
  id: string
  /** Where the shell starts, and what relative paths in the output start from. */
  cwd: string
  /** The machine that paths in the output are on, if that isn't this one. */
  remoteHost?: string
  visible?: boolean
  /** The keys that lead out of it, for the Tab key is the shell's. */
  wayOut?: string
  /** Something lies over it: no key, press or screen reader finds it there, and it is not drawn. */
  isCovered?: boolean
  /** Asked each time the view is shown; false leaves the keyboard where it is. */
  shouldFocusOnShow?: () => boolean
  onSessionStatusChange?: (id: string, status: ObservedStatus, isClaudeCode: boolean) => void
  /** The person clicked into the terminal or put the keyboard there. */
  onFocus?: (id: string) => void
  fontSize?: number
  /** Empty for the default font. */
  fontFamily?: string | null
  shell?: string
  keyboardSettings?: TerminalKeyboardSettings
  hooksSettings?: ScreenHintSettings
  /** Paths in the output open in the editor; on when missing. */
  fileLinksEnabled?: boolean
  /** Fits the view to its box but leaves the program's size to another view. */
  disablePtyResize?: boolean
  /** Given the text of a session link; without it, such links are not looked for in the output. */
  onSessionLink?: (link: string) => void
  /** More schemes that links in the output may have. */
  linkSchemes?: readonly string[]
}

/** A session's terminal. It fills the box that it stands in; the shell outlives it. */
export function TerminalView(props: TerminalViewProps) {
  const { id, cwd, remoteHost, visible = false, fontSize, fontFamily, keyboardSettings, onFocus } = props
  const isInSight = visible && !props.isCovered
  const latestProps = useRef(props)
  useLayoutEffect(() => {
    latestProps.current = props
  })
  const host = useRef<HTMLDivElement>(null)
  const [terminal, setTerminal] = useState<SessionTerminal | null>(null)
  const [selection, setSelection] = useState<TerminalSelection | null>(null)
  const closeMenu = useCallback(() => setSelection(null), [])

  const isDue = useTurnToOpen(visible)
  useEffect(() => {
    if (!isDue) return
    const open = () => new SessionTerminal(id, cwd, host.current!, () => latestProps.current)
    let opened = open()
    setTerminal(opened)
    const openAgain = () => {
      const hadKeyboard = host.current!.contains(document.activeElement)
      opened.dispose()
      opened = open()
      setTerminal(opened)
      if (hadKeyboard) opened.emulator.focus()
    }
    const endGaps = window.api.onTerminalGap(id, openAgain)
    const endKills = onTerminalKilled(id, () =>
      opened.offer('The shell was ended · Press Enter to start a new one', openAgain),
    )
    return () => {
      endGaps()
      endKills()
      setTerminal(null)
      opened.dispose()
    }
  }, [id, cwd, isDue])
  useLayoutEffect(() => terminal?.setVisible(visible), [terminal, visible])
  useLayoutEffect(() => {
    if (!props.isCovered) terminal?.uncovered()
  }, [terminal, props.isCovered])
  useTellSight(id, isInSight)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the terminal reads the font itself
  useEffect(() => terminal?.fontChanged(), [terminal, fontSize, fontFamily])
  const wasShown = useWasShown(visible)
  useTerminalLinks(wasShown ? terminal?.emulator : undefined, props)
  const { wayOut } = props
  // biome-ignore lint/correctness/useExhaustiveDependencies: there is nothing to type into before it was shown
  useEffect(() => {
    const words = wayOut ? `Terminal input, ${wayOut} leads to the sidebar` : 'Terminal input'
    terminal?.emulator.textarea?.setAttribute('aria-label', words)
  }, [terminal, wasShown, wayOut])
  useHiddenStatus(terminal, props)
  const isFullScreen = useFullScreen(terminal?.emulator)

  useEffect(() => {
    if (!terminal) return
    const { emulator } = terminal
    return onTerminalRequests(
      id,
      target => {
        if (remoteHost) return showToast({ tone: 'failed', text: `${filesElsewhere(remoteHost)}.` })
        const selected = emulator.getSelection().trim()
        const candidates = selectedPathCandidates(emulator) ?? (selected ? [selected] : null)
        const printer = { sessionId: id, cwd }
        if (target === 'finder') return revealInFinder(candidates ?? [cwd], printer)
        return candidates ? openInEditor(candidates, printer) : handleOpenInEditor(cwd)
      },
      direction => emulator.scrollLines(direction * Math.max(1, emulator.rows - 1)),
    )
  }, [terminal, id, cwd, remoteHost])

  // React's own events of these kinds come after the emulator's.
  useEffect(() => {
    const box = host.current!
    if (!terminal) return
    const copyJoinedPath = (event: ClipboardEvent) => {
      const { buffer, cols } = terminal.emulator
      const range = terminal.emulator.getSelectionPosition()
      const path = range && joinedPathForCopy(buffer.active, cols, range)
      if (!path) return
      event.clipboardData?.setData('text/plain', path)
      event.preventDefault()
      event.stopPropagation()
    }
    // The emulator would let a text end its own paste, and what follows would be run.
    const pasteText = (event: ClipboardEvent) => {
      event.preventDefault()
      event.stopPropagation()
      terminal.emulator.paste(cleanTerminalText(event.clipboardData?.getData('text/plain') ?? ''))
    }
    const openMenu = (event: globalThis.MouseEvent) => {
      // Without this the browser shows a menu of its own.
      event.preventDefault()
      const text = terminal.emulator.getSelection().trim()
      if (text === '') return
      event.stopPropagation()
      const candidates = selectedPathCandidates(terminal.emulator) ?? [text]
      setSelection({ x: event.clientX, y: event.clientY, text, candidates })
    }
    box.addEventListener('copy', copyJoinedPath, true)
    box.addEventListener('paste', pasteText, true)
    box.addEventListener('contextmenu', openMenu, true)
    return () => {
      box.removeEventListener('copy', copyJoinedPath, true)
      box.removeEventListener('paste', pasteText, true)
      box.removeEventListener('contextmenu', openMenu, true)
    }
  }, [terminal])

  const typeDroppedPaths = async ({ dataTransfer }: DragEvent) => {
    if (remoteHost) {
      const text = `Files on this ${computerWord} can’t be read on ${remoteHost}.`
      return showToast({ tone: 'failed', text })
    }
    const files = [...dataTransfer.files]
    const paths = pathsForShell(await Promise.all(files.map(file => window.api.getFilePath(file))))
    if (paths) window.api.writeTerminal(id, paths)
    terminal?.emulator.focus()
  }
  const keepFocus = (event: MouseEvent) => event.preventDefault()

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the emulator inside is what is operated
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard is reported by its focus
    <div
      className={styles.view}
      data-visible={isInSight}
      data-twk-private="Terminal"
      inert={props.isCovered}
      onClick={() => onFocus?.(id)}
      onFocus={() => onFocus?.(id)}
      {...dropTarget({ accepts: bringsFiles, onDrop: typeDroppedPaths, effect: 'copy' })}
      onWheel={() => terminal?.noteScrolling()}
    >
      <div ref={host} className={styles.terminal} />
      {wasShown && (keyboardSettings?.showScrollButtons ?? true) && !isFullScreen && (
        // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the keyboard in the terminal
        <div className={classes(over.scrollButtons, styles.scrollButtons)} onMouseDown={keepFocus}>
          <IconButton
            size="small"
            title={isMac ? 'Scroll to top (⌘↑)' : 'Scroll to top (Ctrl+Shift+Home)'}
            aria-label="Scroll to top"
            onClick={() => terminal?.emulator.scrollToTop()}
          >
            <ArrowUpToLine size={14} />
          </IconButton>
          <IconButton
            size="small"
            title={isMac ? 'Scroll to bottom (⌘↓)' : 'Scroll to bottom (Ctrl+Shift+End)'}
            aria-label="Scroll to bottom"
            onClick={() => terminal?.emulator.scrollToBottom()}
          >
            <ArrowDownToLine size={14} />
          </IconButton>
        </div>
      )}
      {selection && (
        <SelectionMenu
          selection={selection}
          printer={{ sessionId: id, cwd }}
          remoteHost={remoteHost}
          onClose={closeMenu}
        />
      )}
    </div>
  )
}

/** What only a person needs can wait until there is one. */
function useWasShown(visible: boolean): boolean {
  const [wasShown, setWasShown] = useState(visible)
  if (visible && !wasShown) setWasShown(true)
  return visible || wasShown
}

/** A full-screen program has the whole terminal, and nothing to scroll. */
function useFullScreen(emulator: Terminal | undefined): boolean {
  return useSyncExternalStore(
    useCallback(
      changed => {
        const listening = emulator?.buffer.onBufferChange(changed)
        return () => listening?.dispose()
      },
      [emulator],
    ),
    () => emulator?.buffer.active.type === 'alternate',
  )
}
