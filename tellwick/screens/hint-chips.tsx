import type { Draft } from '../report/draft'
import { useObserved } from './use-observed'

/** What others often report, to be pressed instead of typed. */
export function HintChips({ draft, disabled }: { draft: Draft; disabled: boolean }) {
  const { hints, hintsExpanded, usedHintIds } = useObserved(draft)
  if (hints.length === 0) return null
  return (
    <div className="twk-hints">
      <button
        type="button"
        className="twk-hints-toggle"
        aria-expanded={hintsExpanded}
        disabled={disabled}
        onClick={() => draft.toggleHints()}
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
              aria-pressed={usedHintIds.includes(id)}
              disabled={disabled || usedHintIds.includes(id)}
              onClick={() => draft.applyHint(id)}
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
