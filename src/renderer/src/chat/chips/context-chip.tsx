/*
 * Shows how much of the context is used, as a small ring with a label, and offers to compact it
 * from a panel. One function turns the token counts into percent, label and detail, so the chip
 * and its panel speak from the same numbers. The percentage is null when no window size is known;
 * the ring and the warning colour then stay away.
 */
import { useState } from 'react'
import type { ContextUse, TranscriptMeta } from '../../../../shared/conversation/metadata'
import { Button } from '../../ui/button'
import { ChipPanel, PanelButtons, PanelText, PanelTitle } from './chip-panel'
import { StatusChip } from './status-chip'

/**
 * Inclusive: a rounded 80% already warns.
 */
const NEARLY_FULL_PERCENT = 80

interface ContextChipProps {
  meta: TranscriptMeta | null
  /** The agent neither works nor asks. */
  canCompact: boolean
  onCompact(): void
}

/** How full the agent's memory is. */
export function ContextChip({ meta, canCompact, onCompact }: ContextChipProps) {
  const [isOpen, setIsOpen] = useState(false)
  if (!meta?.context) return null
  const { percent, label, detail } = describeContext(meta.context)
  return (
    <div>
      <StatusChip
        title={`Context: ${detail}`}
        isWarning={percent !== null && percent >= NEARLY_FULL_PERCENT}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {percent !== null && <Ring percent={percent} />}
        {label}
      </StatusChip>
      <ChipPanel label="Context" open={isOpen} align="end" onClose={() => setIsOpen(false)}>
        <PanelTitle>Context</PanelTitle>
        <PanelText>{detail}</PanelText>
        <PanelButtons>
          <Button
            size="small"
            title={canCompact ? 'Send /compact' : 'Wait for the turn to end'}
            disabled={!canCompact}
            onClick={() => {
              // Closes first, so the panel is told to go whatever the parent does with the
              // request.
              setIsOpen(false)
              onCompact()
            }}
          >
            Compact now
          </Button>
        </PanelButtons>
      </ChipPanel>
    </div>
  )
}

export function describeContext({ used, window }: ContextUse) {
  // A window of null or 0 gives null, which also avoids a division by zero. 170,000 of 200,000
  // gives 85; 250,000 of 200,000 would give 125 and is capped at 100.
  const percent = window ? Math.min(100, Math.round((used / window) * 100)) : null
  return {
    percent,
    label: `ctx ${percent === null ? formatTokens(used) : `${percent}%`}`,
    detail: window
      ? `${used.toLocaleString()} of ${window.toLocaleString()} tokens`
      : `${used.toLocaleString()} tokens (the transcript does not record the window size)`,
  }
}

/**
 * Keeps the label short: 12,345,678 reads "12M", 1,234,567 reads "1.2M" and 1499 reads "1k". The
 * largest limit must be tested first, as a count above it also passes the smaller ones.
 */
function formatTokens(count: number): string {
  if (count >= 10_000_000) return `${Math.round(count / 1_000_000)}M`
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`
  return count >= 1000 ? `${Math.round(count / 1000)}k` : String(count)
}

const RADIUS = 5
/**
 * The circle's circumference, about 31.4, so that a percentage can be turned into a length of
 * stroke.
 */
const LENGTH = 2 * Math.PI * RADIUS

/**
 * Draws the used share as one dash over a full circle: at 85% the dash is about 26.7 long. The gap
 * is a whole circumference, so no second dash appears. The rotation moves the start from the
 * right-hand side to the top.
 */
const Ring = ({ percent }: { percent: number }) => (
  <svg width="12" height="12" viewBox="0 0 12 12" fill="none" strokeWidth="2" aria-hidden>
    <circle cx="6" cy="6" r={RADIUS} stroke="var(--line-strong)" />
    <circle
      cx="6"
      cy="6"
      r={RADIUS}
      stroke="currentColor"
      strokeDasharray={`${(LENGTH * percent) / 100} ${LENGTH}`}
      transform="rotate(-90 6 6)"
    />
  </svg>
)
