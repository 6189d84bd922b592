/*
 * Turns whatever size a page sends into whole columns and rows within fixed limits.
 */
import type { TerminalSize } from '../../shared/terminal'

export const PTY_DEFAULT_COLS = 80
export const PTY_DEFAULT_ROWS = 30
const PTY_MIN_COLS = 2
const PTY_MAX_COLS = 1000
const PTY_MIN_ROWS = 1
export const PTY_MAX_ROWS = 500

/** A size that a pty takes, from what a page asks for. */
export function clampPtySize(cols: unknown, rows: unknown): TerminalSize {
  return {
    cols: clamp(cols, PTY_MIN_COLS, PTY_MAX_COLS, PTY_DEFAULT_COLS),
    rows: clamp(rows, PTY_MIN_ROWS, PTY_MAX_ROWS, PTY_DEFAULT_ROWS),
  }
}

function clamp(value: unknown, min: number, max: number, fallback: number): number {
  // NaN would pass through `Math.min` and `Math.max` unchanged, so it has to be caught before
  // them.
  if (typeof value !== 'number' || !Number.isFinite(value)) return fallback
  // Rounds down before the limits apply: 10.9 becomes 10, and 0 columns become 2.
  return Math.min(max, Math.max(min, Math.floor(value)))
}
