import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { version } from '../package.json'
import { readImageFile } from '../picture/image-files'
import { COMMENT_MAX_CHARS, isValidComment, type Priority } from '../report/report'
import {
  type ReportModalController,
  type ReportModalState,
  SUBMIT_FAILED_MESSAGE,
  SUBMIT_PENDING_MESSAGE,
} from '../report/report-modal-controller'
import { screenshotSource } from './annotation-popup'
import { HintChips } from './hint-chips'
import { takesImages } from './paste'
import { PearlButton } from './pearl-button'
import { PickToggle } from './pick-controls'
import { trapTab } from './trap-tab'
import { useObserved } from './use-observed'

const PRIORITIES: readonly [Priority, string][] = [
  ['unset', '선택 안 함'],
  ['normal', '보통'],
  ['high', '높음'],
  ['urgent', '긴급'],
]

interface ReportModalProps {
  modal: ReportModalController
  isPicking: boolean
  isPaused: boolean
  sendLabel: string
  onSend(): void
  onTogglePicking(): void
}

/** A whole report, about all that is on the screen. */
export function ReportModal(props: ReportModalProps) {
  const { modal, isPicking, isPaused, sendLabel, onSend, onTogglePicking } = props
  const state = useObserved(modal)
  const { draft, priority, submitStatus, closeConfirmVisible } = state
  const { comment, isTouched, screenshotStatus } = useObserved(draft)
  const isLocked = submitStatus === 'sending'
  const box = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  useLayoutEffect(() => {
    if (!closeConfirmVisible) field.current!.focus()
  }, [closeConfirmVisible])
  const problem = commentProblem(comment, isTouched)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard leaves the form with Escape or its buttons
    <div
      className="twk-backdrop"
      onMouseDown={({ target, currentTarget }) => target === currentTarget && modal.requestClose()}
    >
      <div
        ref={box}
        className="twk-panel twk-report"
        role="dialog"
        aria-modal
        aria-labelledby="tellwick-dialog-title"
        onKeyDown={(event: KeyboardEvent) => trapTab(event, box.current!)}
        {...takesImages(draft, isLocked)}
      >
        <form
          onSubmit={event => {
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
            active={isPicking}
            paused={isPaused}
            disabled={isLocked}
            onToggle={onTogglePicking}
          />
          <ScreenshotPart modal={modal} isLocked={isLocked} />
          <HintChips draft={draft} disabled={isLocked} />
          <label htmlFor="tellwick-comment">
            코멘트 <span aria-hidden>*</span>
          </label>
          <textarea
            ref={field}
            id="tellwick-comment"
            className="twk-field"
            rows={5}
            placeholder="무엇이 불편했는지 알려주세요"
            required
            aria-invalid={problem !== null}
            aria-describedby={problem ? 'tellwick-comment-error' : undefined}
            value={comment}
            disabled={isLocked}
            onChange={({ target }) => draft.setComment(target.value)}
          />
          {problem ? (
            <p id="tellwick-comment-error" className="twk-count twk-wrong" role="alert">
              {problem}
            </p>
          ) : (
            <p className="twk-count">{comment.length.toLocaleString()} / 4,000</p>
          )}
          <div className="twk-priority">
            <label htmlFor="tellwick-priority">우선순위</label>
            <select
              id="tellwick-priority"
              className="twk-field"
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
          <SubmitState {...state} onRetry={() => void modal.retry()} />
          <div className="twk-end">
            <button type="button" className="twk-button" onClick={() => modal.requestClose()}>
              취소
            </button>
            <PearlButton
              type="submit"
              disabled={isLocked || screenshotStatus === 'capturing' || !isValidComment(comment)}
            >
              {submitStatus === 'sending' ? '전송 중…' : sendLabel}
            </PearlButton>
          </div>
        </form>
      </div>
      {closeConfirmVisible && <CloseConfirmation modal={modal} />}
    </div>
  )
}

function commentProblem(comment: string, isTouched: boolean): string | null {
  if (comment.length > COMMENT_MAX_CHARS) return '4,000자 이하로 입력해주세요'
  return isTouched && comment.trim() === '' ? '의견을 입력해주세요' : null
}

function ScreenshotPart({ modal, isLocked }: { modal: ReportModalController; isLocked: boolean }) {
  const { draft } = useObserved(modal)
  const { screenshot, screenshotStatus } = useObserved(draft)
  const file = useRef<HTMLInputElement>(null)
  const words = {
    capturing: '화면 캡처 중…',
    failed: '캡처 실패 — 파일로 첨부할 수 있습니다',
    none: '스크린샷 없음',
    ready: '',
  }
  return (
    <>
      <b id="tellwick-screenshot-label">스크린샷</b>
      <div className="twk-preview">
        {screenshot ? (
          <img src={screenshotSource(screenshot)} alt="자동 캡처된 현재 화면 미리보기" />
        ) : (
          <span role="status">{words[screenshotStatus]}</span>
        )}
      </div>
      <div className="twk-row">
        {screenshot && (
          <button
            type="button"
            className="twk-button small"
            disabled={isLocked}
            onClick={() => draft.removeScreenshot()}
          >
            제거
          </button>
        )}
        <button
          type="button"
          className="twk-button small"
          disabled={isLocked || screenshotStatus === 'capturing'}
          onClick={() => modal.recapture()}
        >
          다시 찍기
        </button>
        <button
          type="button"
          className="twk-button small"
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
            const [chosen] = target.files ?? []
            if (chosen) void draft.attach(() => readImageFile(chosen))
            // The same file can be chosen again.
            target.value = ''
          }}
        />
      </div>
    </>
  )
}

const SUBMIT_WORDS = {
  sending: '전송 중…',
  pending: SUBMIT_PENDING_MESSAGE,
  failed: SUBMIT_FAILED_MESSAGE,
}

/** What became of this report and of earlier ones. */
function SubmitState({ submitStatus, isRetrying, pending, onRetry }: ReportModalState & { onRetry(): void }) {
  if (submitStatus === 'idle' && pending === 0) return null
  const status = isRetrying ? 'sending' : submitStatus === 'idle' ? 'pending' : submitStatus
  const words = [SUBMIT_WORDS[status], pending > 0 && `대기 큐 ${pending}건`].filter(Boolean)
  return (
    <div className="twk-state" data-status={status} role="status">
      {words.join(' · ')}
      {pending > 0 && status !== 'sending' && (
        <button type="button" className="twk-button" onClick={onRetry}>
          다시 보내기
        </button>
      )}
    </div>
  )
}

/** Starts on the button that loses nothing. */
function CloseConfirmation({ modal }: { modal: ReportModalController }) {
  const box = useRef<HTMLDivElement>(null)
  const keep = useRef<HTMLButtonElement>(null)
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
          <button ref={keep} type="button" className="twk-button" onClick={() => modal.cancelClose()}>
            계속 쓰기
          </button>
          <button type="button" className="twk-button primary" onClick={() => modal.close()}>
            닫기
          </button>
        </div>
      </div>
    </div>
  )
}
