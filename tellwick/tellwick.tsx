import {
  type MouseEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { DevMode } from './dev/dev-mode'
import { isValidComment } from './report/report'
import { AnnotationPopupForm } from './screens/annotation-popup'
import { DevSettings, RefusedText } from './screens/dev-settings'
import { PearlButton } from './screens/pearl-button'
import { PickBar, PickDock } from './screens/pick-controls'
import { PickingOverlay } from './screens/picking-overlay'
import { ReportModal } from './screens/report-modal'
import { useObserved } from './screens/use-observed'
import { useNarrowViewport } from './screens/viewport'
import './screens/tellwick.css'
import { createWebWidget, type WebWidget, type WebWidgetOptions } from './web-widget'

interface TellwickProps extends WebWidgetOptions {
  /** Whoever works on the application may copy reports instead of sending them. */
  isDevelopment: boolean
}

/** The whole kit: a button in the corner of a page, and what it opens. The properties count when it is first shown. */
export function Tellwick(props: TellwickProps) {
  const [kit, setKit] = useState<(WebWidget & { dev: DevMode }) | null>(null)
  const [announcement, announce] = useState<string | null>(null)
  const first = useRef(props)
  useEffect(() => {
    const { isDevelopment, ...options } = first.current
    const widget = createWebWidget(options, announce)
    const { adapter } = options.queue
    const dev = new DevMode({
      canToggle: isDevelopment,
      fetchConnection: () => adapter.fetchConnection(),
      announce,
    })
    setKit({ ...widget, dev })
    return widget.dispose
  }, [])
  return kit && <Layer {...kit} path={props.path} announcement={announcement} announce={announce} />
}

interface LayerProps extends WebWidget {
  dev: DevMode
  path: string
  announcement: string | null
  announce(message: string | null): void
}

function Layer({ modal, picking, dev, path, announcement, announce }: LayerProps) {
  const { isOpen, closeConfirmVisible } = useObserved(modal)
  const { active, paused, hovered, popup, markers } = useObserved(picking)
  const { isOn: isCopying, clips, refusedText, settingsOpen } = useObserved(dev)
  const isNarrow = useNarrowViewport()
  const button = useRef<HTMLButtonElement>(null)
  const noteKeyboard = useKeyboardAfter(isOpen, button)

  const isPicking = active && !isOpen
  const openReport = () => {
    announce(null)
    noteKeyboard()
    modal.open()
  }
  const startPicking = () => {
    announce(null)
    modal.dismiss()
    picking.start()
  }
  useEscape(isOpen || (isPicking && popup !== null), () => {
    if (!isOpen) picking.cancelAnnotation()
    else if (closeConfirmVisible) modal.cancelClose()
    else modal.requestClose()
  })

  const sendReport = () => {
    const { draft, priority } = modal.get()
    const { comment } = draft.get()
    if (!isCopying) return void modal.submit()
    if (!isValidComment(comment)) return draft.touch()
    dev.copy({ comment, screen: path, element: null, priority })
    modal.close()
  }
  const sendAnnotation = () => {
    if (!isCopying) return void picking.saveAnnotation()
    const comment = popup?.draft.get().comment ?? ''
    if (!popup || !isValidComment(comment)) return
    dev.copy({ comment, screen: path, element: popup.element })
    picking.cancelAnnotation()
  }
  const sendLabel = isCopying ? '복사' : '보내기'
  const pickActions = {
    paused,
    markerCount: markers.length,
    clipCount: isCopying ? clips.length : 0,
    onTogglePause: () => picking.togglePause(),
    onReportWholeScreen: openReport,
    onClearMarkers: () => picking.clearMarkers(),
    onCopyAll: () => dev.copyAll(),
    onTurnOff: () => picking.stop(),
  }
  const gear = dev.hasSettings && (
    <PearlButton
      className="twk-gear"
      aria-label="피드백 설정"
      aria-expanded={settingsOpen}
      data-twk-dev-settings-toggle=""
      onClick={() => void dev.toggleSettings()}
    >
      <span aria-hidden>⚙</span>
    </PearlButton>
  )
  const isDocked = isNarrow && isPicking
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: keys that are pressed in it are not the page's
    <div
      className="twk"
      data-tellwick=""
      onKeyDown={event => event.stopPropagation()}
      onMouseDown={keepKeyboard}
    >
      {isDocked && !popup && <PickDock {...pickActions} settingsButton={gear} />}
      {!isDocked && !isOpen && (
        <div className="twk-floating">
          {gear}
          <PearlButton
            ref={button}
            id="tellwick-floating-button"
            className="twk-main"
            aria-label="피드백 보내기"
            spark
            // A double click only means to begin.
            onClick={({ detail }) => {
              if (!active) startPicking()
              else if (detail < 2) openReport()
            }}
          >
            피드백
          </PearlButton>
        </div>
      )}
      {isCopying && !isOpen && (
        <span
          className="twk-dev-badge"
          role="img"
          aria-label="개발용 모드가 켜져 있습니다 — 제보가 수집처로 가지 않고 클립보드로 복사됩니다"
          data-twk-dev-badge=""
        >
          개발용 — 클립보드로 복사
        </span>
      )}
      {refusedText !== null && <RefusedText text={refusedText} onClose={() => dev.forgetRefused()} />}
      <div className="twk-column">
        {settingsOpen && <DevSettings dev={dev} />}
        <div role="status" aria-live="polite">
          {announcement && !isOpen && <p className="twk-said">{announcement}</p>}
        </div>
      </div>
      {isOpen && (
        <ReportModal
          modal={modal}
          isPicking={active}
          isPaused={paused}
          sendLabel={sendLabel}
          onSend={sendReport}
          onTogglePicking={active ? () => picking.stop() : startPicking}
        />
      )}
      {isPicking && (
        <PickingOverlay
          paused={paused}
          hovered={hovered}
          markers={markers}
          onReopen={marker => picking.reopen(marker)}
        >
          {!isNarrow && <PickBar {...pickActions} />}
        </PickingOverlay>
      )}
      {isPicking && popup && (
        <AnnotationPopupForm
          // Each begins with a field of its own.
          key={popup.number}
          popup={popup}
          isSheet={isNarrow}
          sendLabel={sendLabel}
          onSend={sendAnnotation}
          onCancel={() => picking.cancelAnnotation()}
        />
      )}
    </div>,
    document.body,
  )
}

/** A press on something that is no field leaves the keyboard where it is: whoever writes goes on writing. */
function keepKeyboard(event: MouseEvent): void {
  const isOnField = event.target instanceof Element && event.target.closest('input, textarea, select')
  if (!isOnField) event.preventDefault()
}

/** Before anything of the page hears of it. */
function useEscape(isWanted: boolean, act: () => void): void {
  const onEscape = useEffectEvent(act)
  useEffect(() => {
    if (!isWanted) return
    const listen = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      event.stopImmediatePropagation()
      onEscape()
    }
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [isWanted])
}

/** Answers what to call before the form takes the keyboard. Afterwards it goes back to whoever had it, or to the button. */
function useKeyboardAfter(isOpen: boolean, button: RefObject<HTMLButtonElement | null>): () => void {
  const holder = useRef<Element | null>(null)
  const wasOpen = useRef(false)
  useLayoutEffect(() => {
    if (wasOpen.current && !isOpen) {
      const { current: before } = holder
      const isThere = before instanceof HTMLElement && before !== document.body && before.isConnected
      const next = isThere ? before : button.current
      next?.focus({ preventScroll: true })
    }
    wasOpen.current = isOpen
  }, [isOpen, button])
  return () => {
    holder.current = document.activeElement
  }
}
