/*
 * Renders the form in which a comment about one picked element is written, either anchored beside
 * the point or as a sheet at an edge of a narrow page. The text shown comes from `popup`, and
 * typing, images and hints go to the picking controller, so the form holds no draft of its own.
 * Sending and cancelling leave through the `onSend` and `onCancel` props. The private hooks look
 * after focus and the measured height, which feeds back into the placing of the anchored form.
 */
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { AnnotationPopup, ElementPickingController } from '../picking/element-picking-controller'
import type { Capture } from '../picture/within-limit'
import { COMMENT_MAX_CHARS, type Screenshot } from '../report/report'
import { COMMENT_TOO_LONG_MESSAGE } from '../report/report-modal-controller'
import { HintChips } from './hint-chips'
import { takesDrops, takesPastes } from './paste'
import { useKeyboardInset } from './viewport'

interface AnnotationPopupFormProps {
  picking: ElementPickingController
  popup: AnnotationPopup
  /** At an edge of a narrow page instead of beside the point. */
  isSheet: boolean
  sendLabel: string
  onSend(): void
  onCancel(): void
}

export const screenshotSource = ({ contentType, base64 }: Screenshot) =>
  `data:${contentType};base64,${base64}`

/** What there is to say about one element. */
export function AnnotationPopupForm(props: AnnotationPopupFormProps) {
  const { picking, popup, isSheet, sendLabel, onSend, onCancel } = props
  const { element, point, comment, canSave, saving } = popup
  const field = useRef<HTMLTextAreaElement>(null)
  // The sheet takes the half of the page that the point is not in: y 0.3 puts it at the bottom, y
  // 0.7 at the top.
  const isAtBottom = isSheet && point.y <= 0.5
  const keyboardInset = useKeyboardInset(isAtBottom)
  const [form, height] = useHeight()
  useBorrowedKeyboard(field)
  useLayoutEffect(() => {
    if (isSheet) growWith(field.current!, comment)
  }, [isSheet, comment])

  const attach = (read: Capture) => picking.attachAnnotationImage(read)
  // A bottom sheet is lifted over the keyboard, so an inset of 300 gives `bottom: 308`. In the
  // other sheet cases this is false, and `place || undefined` below sets no inline style. The
  // anchored form is clamped to the page: on a width of 1000px, x 0.5 gives 514px, while x 0.9
  // would give 914px and is held at 660px.
  const place = isSheet
    ? isAtBottom && keyboardInset > 0 && { bottom: 8 + keyboardInset }
    : {
        left: `clamp(8px, ${point.x * 100}vw + 14px, 100vw - 340px)`,
        top: `clamp(8px, ${point.y * 100}vh + 14px, 100vh - ${height + 8}px)`,
      }
  const send = (
    <button type="submit" className="twk-button primary" disabled={saving || !canSave}>
      {saving ? '보내는 중…' : sendLabel}
    </button>
  )
  const write = (
    <>
      <label className="twk-unseen" htmlFor="tellwick-annotation">
        이 요소에 남길 의견
      </label>
      <textarea
        ref={field}
        id="tellwick-annotation"
        className="twk-field"
        rows={isSheet ? 1 : 2}
        placeholder={isSheet ? '무엇이 문제인가요?' : '무엇이 문제인가요? (Enter 로 보내기)'}
        enterKeyHint="send"
        value={comment}
        disabled={saving}
        onChange={({ target }) => picking.setAnnotationComment(target.value)}
        onKeyDown={event => sendsBy(event) && onSend()}
      />
    </>
  )
  return (
    <form
      ref={form}
      className="twk-panel twk-popup"
      aria-label="요소 주석"
      data-twk-popup-layout={isSheet ? (isAtBottom ? 'sheet-bottom' : 'sheet-top') : 'anchored'}
      style={place || undefined}
      onSubmit={event => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault()
        onSend()
      }}
      {...takesDrops(saving, attach)}
      {...takesPastes(saving, attach)}
    >
      <div className="twk-of">
        <span aria-hidden>◎</span>
        <span className="twk-of-name">{element.text ?? element.selector ?? '이 지점'}</span>
        {isSheet && (
          <button
            type="button"
            className="twk-of-close"
            aria-label="취소"
            disabled={saving}
            onClick={onCancel}
          >
            ✕
          </button>
        )}
      </div>
      {!isSheet && (
        <HintChips
          {...popup}
          disabled={saving}
          onApply={id => picking.applyHint(id)}
          onToggle={() => picking.toggleHints()}
        />
      )}
      {isSheet ? (
        <div className="twk-write">
          {write}
          {send}
        </div>
      ) : (
        write
      )}
      {comment.length > COMMENT_MAX_CHARS && (
        <p className="twk-wrong" role="alert">
          {COMMENT_TOO_LONG_MESSAGE}
        </p>
      )}
      {!isSheet && (
        <>
          <ScreenshotLine
            {...popup}
            onRemove={() => {
              // The button goes with the picture.
              field.current!.focus({ preventScroll: true })
              // By now the focus is in the field. In the other order the focused button could
              // vanish first and leave the focus on the body.
              picking.removeAnnotationImage()
            }}
          />
          <div className="twk-end">
            <button type="button" className="twk-button" disabled={saving} onClick={onCancel}>
              취소
            </button>
            {send}
          </div>
        </>
      )}
    </form>
  )
}

interface ScreenshotLineProps extends Pick<AnnotationPopup, 'screenshot' | 'screenshotStatus' | 'saving'> {
  onRemove(): void
}

/**
 * A picture is shown whatever the status says; the status only picks the words while there is
 * none.
 */
function ScreenshotLine({ screenshot, screenshotStatus, saving, onRemove }: ScreenshotLineProps) {
  if (!screenshot) {
    const words = {
      capturing: '화면 캡처 중…',
      failed: '캡처 실패 — 이미지를 붙여넣어 주세요',
      ready: '',
      none: '이미지를 붙여넣거나 끌어다 놓을 수 있어요',
    }
    return (
      <p className="twk-shot" role="status">
        {words[screenshotStatus]}
      </p>
    )
  }
  return (
    <div className="twk-shot">
      <img src={screenshotSource(screenshot)} alt="이 주석에 첨부된 화면" />
      화면 첨부됨 · 붙여넣기로 교체
      <button type="button" className="twk-button small" disabled={saving} onClick={onRemove}>
        제거
      </button>
    </div>
  )
}

/**
 * Only a plain Enter sends. Shift+Enter keeps its new line, and an Enter that belongs to an input
 * method, as when Korean is being composed, must not send half a word. The default is prevented so
 * that the sending Enter adds no line break.
 */
function sendsBy(event: KeyboardEvent): boolean {
  if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return false
  event.preventDefault()
  return true
}

/** Gives the keyboard back to whoever had it when the popup came. */
function useBorrowedKeyboard(field: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const own = field.current!
    // Read before the focus moves, or the holder would be the field itself.
    const holder = document.activeElement
    own.focus({ preventScroll: true })
    return () => {
      // Focus is handed back only if it is still in the form or has fallen to the body. If the
      // user has moved on to another control, it stays there.
      const isHere =
        own.closest('form')!.contains(document.activeElement) || document.activeElement === document.body
      if (isHere && holder instanceof HTMLElement) holder.focus({ preventScroll: true })
    }
  }, [field])
}

const POPUP_FALLBACK_HEIGHT = 200

/**
 * Starts from the fallback, then follows the form as hints or a picture change its size.
 * `offsetHeight` counts padding and borders, which the lower limit of the anchored form needs.
 */
function useHeight(): [form: RefObject<HTMLFormElement | null>, height: number] {
  const form = useRef<HTMLFormElement>(null)
  const [height, setHeight] = useState(POPUP_FALLBACK_HEIGHT)
  useEffect(() => {
    const own = form.current!
    const observer = new ResizeObserver(() => setHeight(own.offsetHeight))
    observer.observe(own)
    return () => observer.disconnect()
  }, [])
  return [form, height]
}

const SHEET_INPUT_MAX_HEIGHT = 104

/** The text is only named so that every change of it is followed. */
function growWith(field: HTMLTextAreaElement, _text: string): void {
  // `scrollHeight` is never less than the height the field already has, so without this reset it
  // would grow but not shrink. A scroll height of 60 then gives 62px, and 150 stops at 104px.
  field.style.height = 'auto'
  field.style.height = `${Math.min(field.scrollHeight + 2, SHEET_INPUT_MAX_HEIGHT)}px`
}
