/*
 * Draws a toggle and, while expanded, one button for each suggested hint. It keeps no state: the
 * expanded flag and the used ids come in as props, and presses go out through the callbacks.
 */
import type { Hint } from '../hints/catalog'

interface HintChipsProps {
  hints: readonly Hint[]
  hintsExpanded: boolean
  /**
   * A hint listed here is drawn as pressed and is disabled, so it can't be applied a second time
   * from its chip.
   */
  usedHintIds: readonly string[]
  disabled: boolean
  onApply(id: string): void
  onToggle(): void
}

/** What others often report, to be pressed instead of typed. */
export function HintChips(props: HintChipsProps) {
  const { hints, hintsExpanded, usedHintIds, disabled, onApply, onToggle } = props
  // With no hints even the toggle goes, as it would open an empty group.
  if (hints.length === 0) return null
  return (
    <div className="twk-hints">
      <button
        type="button"
        className="twk-hints-toggle"
        data-twk-focus-id="hint-toggle"
        aria-expanded={hintsExpanded}
        disabled={disabled}
        onClick={onToggle}
      >
        이런 건가요? <span aria-hidden>{hintsExpanded ? '▴' : '▾'}</span>
      </button>
      {hintsExpanded && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is filled in
        <div className="twk-chips" role="group" aria-label="자주 나오는 제보 제안">
          {hints.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              className="twk-button small"
              data-twk-focus-id={`hint:${id}`}
              aria-pressed={usedHintIds.includes(id)}
              disabled={disabled || usedHintIds.includes(id)}
              onClick={() => onApply(id)}
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
