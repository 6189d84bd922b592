/*
 * Creates a widget and a dev mode in an effect, then draws them through a portal into the body.
 * The layer reads three observed states (widget, picking, dev) and hands each action back to the
 * one that owns it, so what it draws follows from them. The announcement is held above the layer,
 * because the widget's news, the dev mode and the layer itself all write it. While copying is on,
 * a valid comment goes to `dev.copy` instead of the widget or the picking controller.
 */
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
import { ownPathname } from './picking/element-picking-controller'
import { isValidComment } from './report/report'
import { FLOATING_BUTTON_ID } from './report/report-modal-controller'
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
import type { WidgetState } from './widget-controller'

export interface TellwickProps extends WebWidgetOptions {
  /** Whoever works on the page may copy reports instead of sending them. By default, where the page is on their machine. */
  isDevelopment?: boolean
  /** Anybody may, and everybody does who hasn't chosen otherwise. */
  devMode?: boolean
  /** What the button begins: pointing at something, or a report about the whole screen. */
  defaultMode?: 'pick' | 'report'
  /** Hears whether a form is open, which Escape closes. */
  onFormChange?(isOpen: boolean): void
}

type Kit = WebWidget & { dev: DevMode }

/** The whole kit: a button in the corner of a page, and what it opens. Other options begin it anew. */
export function Tellwick({
  isDevelopment,
  devMode = false,
  defaultMode = 'pick',
  onFormChange,
  ...options
}: TellwickProps) {
  // Null until the effect has run, so a server and the first render in the browser both give the
  // placeholder.
  const [kit, setKit] = useState<Kit | null>(null)
  const [announcement, announce] = useState<string | null>(null)
  // Reads the props of the latest render when the effect runs; the effect's own list decides when
  // that is.
  const create = useEffectEvent((): Kit => {
    const web = createWebWidget(options)
    const { fetchConnection } = web
    return { ...web, dev: new DevMode({ isDevelopment, isDefault: devMode, fetchConnection, announce }) }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: all that `create` reads
  useEffect(() => {
    const created = create()
    setKit(created)
    const forget = created.widget.subscribe(onNews(announce))
    // Runs before a next kit is created as well as on unmount. The announcer is detached first, so
    // it hears nothing of the disposal.
    return () => {
      forget()
      created.dispose()
    }
  }, [isDevelopment, devMode, ...OPTIONS.map(name => options[name])])
  return kit ? (
    <Layer
      {...kit}
      defaultMode={defaultMode}
      onFormChange={onFormChange}
      getPathname={options.getPathname ?? ownPathname}
      announcement={announcement}
      announce={announce}
    />
  ) : (
    <span data-tellwick="" data-tellwick-loading="true" />
  )
}

/**
 * Each name becomes an effect dependency, compared by identity: a host that passes a fresh
 * function or array with every render gets a new kit every time. An option that is not listed
 * would be read only when another one changes.
 */
const OPTIONS: readonly (keyof WebWidgetOptions)[] = [
  ...(['queue', 'createReport', 'capture', 'reencode', 'screenshotLimitBytes', 'store'] as const),
  ...(['getPathname', 'doc', 'getViewport', 'pickTarget', 'hints', 'hintProvider'] as const),
]

/** What became of a report is said once, also after its form was closed. */
function onNews(announce: (message: string) => void) {
  // The widget's state is published for changes of many kinds, so the same message comes by
  // repeatedly and is passed on once. A null in between resets this, and the same words are then
  // announced again.
  let last: string | null = null
  return ({ modal }: WidgetState) => {
    const { submitMessage } = modal
    if (submitMessage && submitMessage !== last) announce(submitMessage)
    last = submitMessage
  }
}

interface LayerProps extends Kit {
  defaultMode: 'pick' | 'report'
  onFormChange: TellwickProps['onFormChange']
  getPathname(): string
  announcement: string | null
  announce(message: string | null): void
}

function Layer(props: LayerProps) {
  const { widget, picking, dev, defaultMode, getPathname, announcement, announce } = props
  const { screen, modal, pickingActive: isOn } = useObserved(widget)
  const { paused, hovered, popup, markers } = useObserved(picking)
  const { isOn: isCopying, clips, refusedText, settingsOpen } = useObserved(dev)
  const isNarrow = useNarrowViewport()
  const button = useRef<HTMLButtonElement>(null)
  // `openReport` switches the screen before it opens the form, so the screen alone does not prove
  // that the form is there.
  const isOpen = screen === 'modal' && modal.open
  // Not the same as `isOn`: when the form opens over picking, picking stays active while the
  // screen is "modal".
  const isPicking = screen === 'picking'
  const noteKeyboard = useKeyboardAfter(isOpen, button)

  const openReport = () => {
    // An announcement is merely hidden while the form is open, so an old one would show again
    // after closing.
    announce(null)
    noteKeyboard()
    void widget.openReport()
  }
  const startPicking = () => {
    announce(null)
    widget.startPicking()
  }
  const isWriting = isOpen || (isPicking && popup !== null)
  const tellForm = useEffectEvent((isShown: boolean) => props.onFormChange?.(isShown))
  // The host also hears `false` on mount. A new callback by itself is not called; it is used at
  // the next change.
  useEffect(() => tellForm(isWriting), [isWriting])
  // One press undoes one step: a question about closing is withdrawn before the form is asked to
  // close. With no form open, `isWriting` means that there is a popup to cancel.
  useEscape(isWriting, () => {
    if (!isOpen) picking.cancelAnnotation()
    else if (modal.closeConfirmVisible) widget.cancelCloseReport()
    else widget.closeReport()
  })

  const sendReport = () => {
    const { comment, element, priority } = modal
    // While copying, an invalid comment still goes to `submitReport`, which refuses it and makes
    // the form say why.
    if (!isCopying || !isValidComment(comment)) return void widget.submitReport()
    dev.copy({ comment, screen: getPathname(), element, priority })
    // `closeReport` would stop to ask, since a comment is written; this closes at once.
    widget.confirmCloseReport()
  }
  const sendAnnotation = () => {
    if (!isCopying) return void picking.saveAnnotation()
    // Copying goes past `saveAnnotation`, so a popup that can't be saved is stopped here and stays
    // open.
    if (!popup?.canSave) return
    dev.copy({ comment: popup.comment, screen: getPathname(), element: popup.element })
    picking.cancelAnnotation()
  }
  const sendLabel = isCopying ? '복사' : '보내기'
  // Shared by the dock of a narrow viewport and the bar of a wide one, so both act alike.
  const pickActions = {
    paused,
    markerCount: markers.length,
    clipCount: isCopying ? clips.length : 0,
    onTogglePause: () => picking.togglePause(),
    onReportWholeScreen: openReport,
    onClearMarkers: () => picking.clearMarkers(),
    onCopyAll: () => dev.copyAll(),
    onTurnOff: () => widget.stopPicking(),
  }
  // Has two places: inside the dock while docked, otherwise beside the main button.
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
  // The portal moves the elements to the body, but their React events still bubble through the
  // host's components, which is why `onKeyDown` stops them. Escape is not affected: its listener
  // sits on the window and runs in the capture phase.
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
            id={FLOATING_BUTTON_ID}
            className="twk-main"
            aria-label="피드백 보내기"
            spark
            // A double click only means to begin.
            onClick={({ detail }) => {
              // In pick mode, the first click of a pair turns picking on and the second arrives
              // with a detail of 2, so it opens nothing. A press from the keyboard has a detail of
              // 0 and counts as a single click.
              if (!isOn && defaultMode === 'pick') startPicking()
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
          widget={widget}
          state={modal}
          isPicking={isOn}
          isPaused={paused}
          sendLabel={sendLabel}
          onSend={sendReport}
          onTogglePicking={isOn ? () => widget.stopPicking() : startPicking}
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
          picking={picking}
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
  // Fields need the default action to take the focus, place the caret or open their list.
  const isOnField = event.target instanceof Element && event.target.closest('input, textarea, select')
  // Cancelling the mousedown holds back the change of focus, but the click still follows, so
  // buttons go on working.
  if (!isOnField) event.preventDefault()
}

/** Before anything of the page hears of it. */
function useEscape(isWanted: boolean, act: () => void): void {
  // The listener stays attached over many renders; through this it calls the latest `act`, with
  // the latest state.
  const onEscape = useEffectEvent(act)
  useEffect(() => {
    if (!isWanted) return
    const listen = (event: KeyboardEvent) => {
      // During composition Escape belongs to the input method and must not close the form.
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      // Also silences listeners that were added to the window after this one.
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
  // Runs once the elements are in place and before the browser paints, so a floating button that
  // has just come back is already in its ref.
  useLayoutEffect(() => {
    if (wasOpen.current && !isOpen) {
      const { current: before } = holder
      // Focus on the body means that nobody had it. The floating button is removed while the form
      // is open, so if it was the holder it is no longer connected, and its successor in `button`
      // takes the focus.
      const isThere = before instanceof HTMLElement && before !== document.body && before.isConnected
      const next = isThere ? before : button.current
      next?.focus({ preventScroll: true })
      holder.current = null
    }
    wasOpen.current = isOpen
  }, [isOpen, button])
  return () => {
    holder.current = document.activeElement
  }
}
