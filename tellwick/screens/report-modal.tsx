/*
 * Shows the dialog for a whole report: picture, hints, comment, priority and the state of sending.
 * Edits go to `widget.modal` and come back as `state`, while closing and retrying go through
 * `widget` itself. Each focus inside the dialog is reported to the modal controller, and
 * `useFocus` uses the remembered id to put the keyboard back when its control has gone. A question
 * about closing can lie over the dialog and then takes the keyboard for itself.
 */
import {
  type FocusEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react'
import { version } from '../package.json'
import { readImageFile } from '../picture/image-files'
import type { Capture } from '../picture/within-limit'
import type { Priority } from '../report/report'
import {
  type ReportModalController,
  type ReportModalState,
  SUBMIT_PENDING_MESSAGE,
} from '../report/report-modal-controller'
import type { WidgetController } from '../widget-controller'
import { screenshotSource } from './annotation-popup'
import { HintChips } from './hint-chips'
import { takesDrops, usePastedImages } from './paste'
import { PearlButton } from './pearl-button'
import { PickToggle } from './pick-controls'
import { trapTab } from './trap-tab'

/**
 * The options appear in this order. The first of each pair is the value handed to `setPriority`,
 * the second is the label.
 */
const PRIORITIES: readonly [Priority, string][] = [
  ['unset', '선택 안 함'],
  ['normal', '보통'],
  ['high', '높음'],
  ['urgent', '긴급'],
]

interface ReportModalProps {
  widget: WidgetController
  state: ReportModalState
  isPicking: boolean
  isPaused: boolean
  sendLabel: string
  onSend(): void
  onTogglePicking(): void
}

/** A whole report, about all that is on the screen or about what was picked. */
export function ReportModal(props: ReportModalProps) {
  // `onSend` is called from the form's submit, so the send button and an Enter that submits the
  // form take the same path.
  const { widget, state, isPicking, isPaused, sendLabel, onSend, onTogglePicking } = props
  const { modal } = widget
  const { comment, commentError, priority, submitStatus, closeConfirmVisible } = state
  // While sending, the fields, the picture controls, pasting and dropping are all locked. Cancel
  // stays enabled, and `closeReport` is called in that state too.
  const isLocked = submitStatus === 'sending'
  const box = useRef<HTMLDivElement>(null)
  const attach = (read: Capture) => modal.attachFile(read)
  // Listens on the document, so a paste counts even when no field has the focus. Drops are taken
  // by the dialog box alone, through `takesDrops` below.
  usePastedImages(isLocked, attach)
  useFocus(box, state)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard leaves the form with Escape or its buttons
    <div
      className="twk-backdrop"
      onMouseDown={({ target, currentTarget }) => target === currentTarget && widget.closeReport()}
    >
      <div
        ref={box}
        className="twk-panel twk-report"
        role="dialog"
        aria-modal
        aria-labelledby="tellwick-dialog-title"
        onKeyDown={(event: KeyboardEvent) => trapTab(event, box.current!)}
        onFocus={({ target }: FocusEvent<HTMLElement>) => modal.focus(target.dataset['twkFocusId'] ?? '')}
        {...takesDrops(isLocked, attach)}
      >
        <form
          onSubmit={event => {
            // Keeps the browser from submitting the form and leaving the page.
            event.preventDefault()
            onSend()
          }}
        >
          <h2 id="tellwick-dialog-title">
            피드백 보내기{' '}
            <small title="tellwick 버전" data-tellwick-version={version}>
              v{version}
            </small>
          </h2>
          <p className="twk-muted">현재 화면의 문제나 의견을 남겨주세요.</p>
          <PickToggle
            inline
            focusId="pick"
            active={isPicking}
            paused={isPaused}
            disabled={isLocked}
            onToggle={onTogglePicking}
          />
          <ScreenshotPart modal={modal} state={state} isLocked={isLocked} />
          <HintChips
            {...state}
            disabled={isLocked}
            onApply={id => modal.applyHint(id)}
            onToggle={() => modal.toggleHints()}
          />
          <label htmlFor="tellwick-comment">
            코멘트 <span aria-hidden>*</span>
          </label>
          <textarea
            id="tellwick-comment"
            className="twk-field"
            data-twk-focus-id="comment"
            rows={5}
            placeholder="무엇이 불편했는지 알려주세요"
            required
            aria-invalid={commentError !== null}
            aria-describedby={commentError ? 'tellwick-comment-error' : undefined}
            value={comment}
            disabled={isLocked}
            onChange={({ target }) => modal.setComment(target.value)}
          />
          {commentError ? (
            <p id="tellwick-comment-error" className="twk-count twk-wrong" role="alert">
              {commentError}
            </p>
          ) : (
            <p className="twk-count">{comment.length.toLocaleString()} / 4,000</p>
          )}
          <div className="twk-priority">
            <label htmlFor="tellwick-priority">우선순위</label>
            <select
              id="tellwick-priority"
              className="twk-field"
              data-twk-focus-id="priority"
              value={priority}
              disabled={isLocked}
              onChange={({ target }) => modal.setPriority(target.value as Priority)}
            >
              {PRIORITIES.map(([value, label]) => (
                <option key={value} value={value}>
                  {label}
                </option>
              ))}
            </select>
          </div>
          <SubmitState {...state} onRetry={() => void widget.retryReport()} />
          <div className="twk-end">
            <button
              type="button"
              className="twk-button"
              data-twk-focus-id="cancel"
              onClick={() => widget.closeReport()}
            >
              취소
            </button>
            <PearlButton type="submit" data-twk-focus-id="send" disabled={!state.canSubmit}>
              {isLocked ? '전송 중…' : sendLabel}
            </PearlButton>
          </div>
        </form>
      </div>
      {closeConfirmVisible && <CloseConfirmation widget={widget} />}
    </div>
  )
}

/** Begins in the comment, and finds another place for the keyboard when the control that had it goes. */
function useFocus(
  box: RefObject<HTMLElement | null>,
  { focused, closeConfirmVisible, submitStatus }: ReportModalState,
): void {
  useLayoutEffect(() => {
    // Runs when the dialog appears and again when the closing question goes away, so that keeping
    // on writing leads back to the comment. While the question is up, nothing is focused here, as
    // that would pull the keyboard out from under it.
    if (!closeConfirmVisible) box.current!.querySelector<HTMLElement>('#tellwick-comment')!.focus()
  }, [box, closeConfirmVisible])
  // biome-ignore lint/correctness/useExhaustiveDependencies: while a report is being sent, no field can have it
  useEffect(() => {
    // Only a lost keyboard is put back: if any element other than the body has the focus, it is
    // left alone. `submitStatus` is among the dependencies because a control that was disabled
    // during sending can take the focus again only afterwards, although `focused` itself has not
    // changed.
    if (closeConfirmVisible || document.activeElement !== document.body) return
    // The id is escaped because it may be built from a hint's id, as in `hint:` plus that id, and
    // a quote in it would break the selector. If the remembered control no longer exists, nothing
    // matches and the focus stays where it is.
    box.current!.querySelector<HTMLElement>(`[data-twk-focus-id="${CSS.escape(focused ?? '')}"]`)?.focus()
  }, [box, focused, closeConfirmVisible, submitStatus])
}

interface ScreenshotPartProps {
  modal: ReportModalController
  state: ReportModalState
  isLocked: boolean
}

/**
 * A picture in the state is shown whatever the status is; without one, the capturing text comes
 * before any message. Choosing a file stays possible during a capture, while capturing again has
 * to wait for it to end.
 */
function ScreenshotPart({ modal, state, isLocked }: ScreenshotPartProps) {
  const { screenshot, screenshotStatus, screenshotMessage } = state
  const isCapturing = screenshotStatus === 'capturing'
  // The input is hidden, so the visible button opens the file chooser by clicking it through this
  // ref.
  const file = useRef<HTMLInputElement>(null)
  return (
    <>
      <b id="tellwick-screenshot-label">스크린샷</b>
      <div className="twk-preview">
        {screenshot ? (
          <img src={screenshotSource(screenshot)} alt="자동 캡처된 현재 화면 미리보기" />
        ) : (
          <span role="status">{isCapturing ? '화면 캡처 중…' : (screenshotMessage ?? '스크린샷 없음')}</span>
        )}
      </div>
      <div className="twk-row">
        {screenshot && (
          <button
            type="button"
            className="twk-button small"
            data-twk-focus-id="remove-screenshot"
            disabled={isLocked}
            onClick={() => modal.removeScreenshot()}
          >
            제거
          </button>
        )}
        {modal.canCapture && (
          <button
            type="button"
            className="twk-button small"
            disabled={isLocked || isCapturing}
            onClick={() => modal.recapture()}
          >
            다시 찍기
          </button>
        )}
        <button
          type="button"
          className="twk-button small"
          data-twk-focus-id="attach"
          disabled={isLocked}
          onClick={() => file.current!.click()}
        >
          {screenshot ? '파일로 교체' : '파일로 첨부'}
        </button>
        <input
          ref={file}
          type="file"
          accept="image/png,image/jpeg"
          hidden
          onChange={({ target }) => {
            // An empty choice leaves `chosen` undefined, and the present picture stays.
            const [chosen] = target.files ?? []
            // The file is passed on as a function that reads it, the same shape that pasted and
            // dropped images have. It holds the file itself, so clearing the input afterwards
            // doesn't take it away.
            if (chosen) modal.attachFile(() => readImageFile(chosen))
            // The same file can be chosen again.
            target.value = ''
          }}
        />
      </div>
    </>
  )
}

/** What became of this report and of earlier ones. */
function SubmitState(state: ReportModalState & { onRetry(): void }) {
  const { submitStatus, submitMessage, retrying, pending, onRetry } = state
  // Retrying earlier reports looks the same as sending this one and hides the retry button, so it
  // can't be pressed twice. It does not lock the form, which looks at `submitStatus` alone.
  const isSending = retrying || submitStatus === 'sending'
  // Reports that still wait keep this part visible even when nothing has been sent from this
  // dialog.
  if (submitStatus === 'idle' && pending === 0) return null
  // With an idle form, no message and 2 reports waiting, the general pending message is shown with
  // the count 2 after it, `data-status` is `pending`, and the retry button appears.
  const message = isSending ? '전송 중…' : (submitMessage ?? SUBMIT_PENDING_MESSAGE)
  const status = isSending ? 'sending' : submitStatus === 'idle' ? 'pending' : submitStatus
  return (
    <div className="twk-state" data-status={status} role="status">
      {pending > 0 ? `${message} · 대기 큐 ${pending}건` : message}
      {pending > 0 && !isSending && (
        <button type="button" className="twk-button" data-twk-focus-id="retry" onClick={onRetry}>
          다시 보내기
        </button>
      )}
    </div>
  )
}

/** Starts on the button that loses nothing. */
function CloseConfirmation({ widget }: { widget: WidgetController }) {
  // This dialog is a sibling of the report's box, not inside it. It therefore traps Tab in a box
  // of its own, and focus within it is not recorded as the place to return to.
  const box = useRef<HTMLDivElement>(null)
  const keep = useRef<HTMLButtonElement>(null)
  // Runs once, when the question appears. `useFocus` holds back while the question is visible, so
  // the two don't compete for the keyboard.
  useLayoutEffect(() => keep.current!.focus(), [])
  return (
    <div className="twk-backdrop over">
      <div
        ref={box}
        className="twk-panel twk-question"
        role="alertdialog"
        aria-modal
        aria-labelledby="tellwick-close-title"
        onKeyDown={event => trapTab(event, box.current!)}
      >
        <h2 id="tellwick-close-title">작성 중인 내용을 닫을까요?</h2>
        <p className="twk-muted">아직 보내지 않은 코멘트가 있습니다.</p>
        <div className="twk-end">
          <button ref={keep} type="button" className="twk-button" onClick={() => widget.cancelCloseReport()}>
            계속 쓰기
          </button>
          <button type="button" className="twk-button primary" onClick={() => widget.confirmCloseReport()}>
            닫기
          </button>
        </div>
      </div>
    </div>
  )
}
