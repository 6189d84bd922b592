/*
 * Draws the controls of the picking mode: a switch, a bar for wide pages and a dock with a menu
 * for narrow ones. Bar and dock take the same `PickActions`, so both offer the same acts and
 * differ in layout. Whether picking is on or paused comes from the props; the one thing kept here
 * is whether the dock's menu is open.
 */
import { type ReactNode, useState } from 'react'
import { PearlButton } from './pearl-button'

interface PickToggleProps {
  active: boolean
  paused: boolean
  disabled?: boolean
  /** As wide as the form that it stands in. */
  inline?: boolean
  /**
   * Ends up in `data-twk-focus-id`, by which a surrounding form can find the switch again.
   */
  focusId?: string
  onToggle(): void
}

export function PickToggle({ active, paused, disabled, inline, focusId, onToggle }: PickToggleProps) {
  // Pausing counts only while the mode is active: inactive and paused together still give `off`. A
  // paused mode keeps `aria-checked` true, since it is switched on and merely resting.
  const state = active ? (paused ? 'paused' : 'on') : 'off'
  return (
    <button
      type="button"
      role="switch"
      aria-checked={active}
      aria-label="요소 지목 모드"
      className={`twk-pick ${inline ? 'inline' : ''}`}
      data-state={state}
      data-twk-pick-toggle={active ? 'on' : 'off'}
      data-twk-focus-id={focusId}
      disabled={disabled}
      onClick={onToggle}
    >
      <span className="twk-pick-icon" aria-hidden>
        ◎
      </span>
      요소 지목 모드
      <span className="twk-pick-word">{{ on: '켜짐', paused: '일시중지', off: '꺼짐' }[state]}</span>
      <span className="twk-pick-track" aria-hidden />
    </button>
  )
}

interface PickActions {
  paused: boolean
  /**
   * At zero the button for clearing the markers is left out, in the bar and in the menu alike.
   */
  markerCount: number
  /** How many reports were copied. */
  clipCount: number
  onTogglePause(): void
  onReportWholeScreen(): void
  onClearMarkers(): void
  onCopyAll(): void
  /**
   * The bar hangs this on a switch that is drawn as active, so there it can only turn off. The
   * dock has a menu item for it.
   */
  onTurnOff(): void
}

/** Over the upper edge of a wide page. */
export const PickBar = ({ paused, markerCount, clipCount, ...on }: PickActions) => (
  <div className="twk-bar">
    <PickToggle active paused={paused} onToggle={on.onTurnOff} />
    <button
      type="button"
      className="twk-button"
      aria-pressed={paused}
      data-twk-pick-pause={paused ? 'paused' : 'running'}
      onClick={on.onTogglePause}
    >
      <Glyph sign={paused ? '▶' : '⏸'} /> {paused ? '지목 재개' : '잠시 멈춤'}
    </button>
    <button
      type="button"
      className="twk-button"
      title="가리킨 요소 없이 이 화면 전체에 대해 제보합니다."
      data-twk-pick-whole=""
      onClick={on.onReportWholeScreen}
    >
      <Glyph sign="▣" /> 화면 전체로 보내기
    </button>
    {clipCount > 0 && (
      <button
        type="button"
        className="twk-button"
        title="이번 세션에 찍은 것을 번호 매긴 목록 하나로 복사합니다."
        data-twk-copy-all={clipCount}
        onClick={on.onCopyAll}
      >
        <Glyph sign="⧉" /> 전부 복사 {clipCount}
      </button>
    )}
    {markerCount > 0 && (
      <button
        type="button"
        className="twk-button muted"
        title="화면의 표시만 지웁니다. 보낸 제보는 그대로 남습니다."
        aria-label={`이 화면의 주석 표시 ${markerCount}개 지우기 (보낸 제보는 그대로 남습니다)`}
        data-twk-pick-clear={markerCount}
        onClick={on.onClearMarkers}
      >
        <Glyph sign="✕" /> 표시 지우기 {markerCount}
      </button>
    )}
  </div>
)

/** The same in the corner of a narrow page, most of it in a menu. */
export function PickDock({ settingsButton, ...actions }: PickActions & { settingsButton: ReactNode }) {
  // The whole of `actions` is kept too, because the menu items and the pause button take their
  // handlers from it.
  const { paused, markerCount, clipCount } = actions
  const [menuOpen, setMenuOpen] = useState(false)
  // Builds one menu item. `hook` is spread onto the button as its data attribute: an empty string
  // merely marks the item, while a count such as 3 becomes the attribute's value.
  const item = (sign: string, text: string, hook: Record<string, number | ''>, act: () => void) => (
    <button
      type="button"
      role="menuitem"
      {...hook}
      onClick={() => {
        // Any item closes the menu as it acts. The pause button and `settingsButton` stand outside
        // the menu and don't touch `menuOpen`, so pausing leaves an open menu open.
        setMenuOpen(false)
        act()
      }}
    >
      <Glyph sign={sign} /> {text}
    </button>
  )
  return (
    <div className="twk-dock">
      {menuOpen && (
        <div className="twk-panel twk-dock-menu" role="menu" aria-label="지목 메뉴">
          {item('▣', '화면 전체로 보내기', { 'data-twk-pick-whole': '' }, actions.onReportWholeScreen)}
          {markerCount > 0 &&
            item(
              '✕',
              `표시 지우기 ${markerCount}`,
              { 'data-twk-pick-clear': markerCount },
              actions.onClearMarkers,
            )}
          {clipCount > 0 &&
            item('⧉', `전부 복사 ${clipCount}`, { 'data-twk-copy-all': clipCount }, actions.onCopyAll)}
          {item('⏻', '지목 끄기', { 'data-twk-pick-off': '' }, actions.onTurnOff)}
        </div>
      )}
      <div className="twk-row">
        {settingsButton}
        <button
          type="button"
          className="twk-round"
          aria-label={paused ? '지목 재개' : '잠시 멈춤'}
          aria-pressed={paused}
          data-twk-pick-pause={paused ? 'paused' : 'running'}
          onClick={actions.onTogglePause}
        >
          <Glyph sign={paused ? '▶' : '⏸'} />
        </button>
        <PearlButton
          aria-haspopup="menu"
          aria-expanded={menuOpen}
          aria-label={`요소 지목 ${paused ? '일시중지' : '켜짐'} — 메뉴`}
          data-twk-pick-menu=""
          onClick={() => setMenuOpen(!menuOpen)}
        >
          <Glyph sign="◎" /> {paused ? '멈춤' : '지목 중'} <Glyph sign={menuOpen ? '▾' : '▴'} />
        </PearlButton>
      </div>
    </div>
  )
}

/**
 * Hidden from screen readers, which would otherwise read the sign out. A button that shows nothing
 * but a glyph therefore needs its own `aria-label`, as the round pause button has.
 */
const Glyph = ({ sign }: { sign: string }) => (
  <span className="twk-glyph" aria-hidden>
    {sign}
  </span>
)
