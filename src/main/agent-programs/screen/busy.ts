import {
  codexComposerEnd,
  inputBoxTop,
  isAboveFormerBox,
  opencodeComposerEnd,
  ruledBoxEnd,
} from './input-box'
import { isBlank, lastNonBlank } from './text'

/** Below the row with Codex's keys, tmux has one of its own. */
const CODEX_LAST_ROWS = 2
const STOP_KEY = /\besc to interrupt\b/i
/** With vim's keys, Codex wants the key twice. */
const ESC_TO_INTERRUPT = /\besc (?:twice )?to interrupt\b/i
/** In place of them while a message waits in its composer until it has started. */
const CODEX_STARTS = /^\s*Waiting for startup\b/
/** The key beside the time that a turn has taken, as in "(1m 2s • esc to interrupt)". Agents write of the key alone, too. */
const TIMED_ROW = /\((?:\d+\s?[hms]\s*)+[•·].*\besc (?:twice )?to interrupt\b/i
/** Codex's key hints under a question. They name the interrupt key too. */
const CODEX_ASK_HINT = /tab to add notes|enter to submit (?:answer|all)/i
const CLAUDE_SPINNER_ROW = /^\s*[·✢✳✶✻✽*]\s+[^\s()…][^()…]*…\s*\((?:\d|running\b|esc to interrupt\b)/
/** What Claude Code said or did, and how it marks a turn that was stopped. */
const CLAUDE_SAID = /^(?:[⏺●]\s|\s*⎿\s+Interrupted\b)/
const OPENCODE_BAR = /^\s*[■⬝]{4,}/
/** Where there is little room, the reason for another try covers most of the bar and takes the place of the key. */
const OPENCODE_COVERED_BAR = /^\s*[■⬝]/
const AGY_CANCEL_FOOTER = /^\s*esc to cancel(?:\s{2,}|$)/
const AGY_SPINNER_ROW = /^\s*[\u2801-\u28ff]\s+\S/

/** Whether the screen shows an agent's turn in progress. */
export function screenShowsBusy(rows: readonly string[]): boolean {
  const isBusy = rows.some((row, index) => isBusyRow(row) && !isLeftBehind(rows, index))
  return isBusy || namesKeyUnderBox(rows) || opencodeBusyRow(rows) !== null || showsAgyTurn(rows)
}

/**
 * An agent that was killed at work leaves its spinner behind, and the next one starts below. One whose terminal becomes
 * narrower may do so, too, and goes on below: nothing is said under a spinner that turns.
 */
function isLeftBehind(rows: readonly string[], index: number): boolean {
  const aboveBox = rows.slice(index + 1, inputBoxTop(rows) ?? rows.length)
  return isAboveFormerBox(rows, index) || aboveBox.some(row => CLAUDE_SAID.test(row))
}

/** A row that only a working Claude Code or Codex draws. */
export function isBusyRow(row: string): boolean {
  return TIMED_ROW.test(row) || CLAUDE_SPINNER_ROW.test(row)
}

/** Claude Code may name the key among its status rows, and Codex in its row of keys. */
function namesKeyUnderBox(rows: readonly string[]): boolean {
  const end = ruledBoxEnd(rows)
  const below = end < 0 ? [] : rows.slice(end + 1)
  // A Claude Code that was killed left its box there, and a Codex asks below it.
  if (below.some(row => ESC_TO_INTERRUPT.test(row)) && !below.some(isCodexAskHint)) return true
  return namesCodexKey(rows) || holdsFirstMessage(rows)
}

/** An agent at work that has the keys says how it is stopped, but not before Escape has left vim's INSERT. */
export const namesStopKey = (rows: readonly string[]) => rows.some(row => STOP_KEY.test(row))

/** Codex has the key in its row of keys while it writes an answer. */
export function namesCodexKey(rows: readonly string[]): boolean {
  return codexLastRows(rows).some(row => ESC_TO_INTERRUPT.test(row))
}

/** Codex has been sent a message that it takes up once it has started. Until then it takes no other. */
export function holdsFirstMessage(rows: readonly string[]): boolean {
  return codexLastRows(rows).some(row => CODEX_STARTS.test(row))
}

/** Under Codex's composer, one of them says what keys do. None without a composer. */
export function codexLastRows(rows: readonly string[]): string[] {
  const end = codexComposerEnd(rows)
  const below = end < 0 ? [] : rows.slice(end + 1)
  return below.filter(row => !isBlank(row)).slice(-CODEX_LAST_ROWS)
}

/** The row under a question of Codex. */
export function isCodexAskHint(row: string): boolean {
  return CODEX_ASK_HINT.test(row)
}

/** What stands under OpenCode's composer while it works, or null. */
export function opencodeBusyRow(rows: readonly string[]): string | null {
  const filled = rows.filter(row => !isBlank(row))
  const end = opencodeComposerEnd(filled)
  const under = end < 0 ? filled.slice(-1) : filled.slice(end + 1)
  const bar = end < 0 ? OPENCODE_BAR : OPENCODE_COVERED_BAR
  return bar.test(under[0] ?? '') ? under.join('\n') : null
}

/**
 * After a first Esc, OpenCode asks for a second one before it stops. `orCovered` is the answer where the reason for another
 * try covers these words.
 */
export function opencodeAwaitsSecondEsc(rows: readonly string[], orCovered = false): boolean {
  // Beside a long reason, the words stand below each other, or their letters do.
  const letters = opencodeBusyRow(rows)?.replace(/\s/g, '')
  if (letters === undefined) return false
  return letters.includes('escagaintointerrupt') || (orCovered && !letters.includes('escinterrupt'))
}

/** Antigravity's last row while it works. Its words are those of a dialog, but it asks nothing. */
export function isAgyCancelFooter(row: string): boolean {
  return AGY_CANCEL_FOOTER.test(row)
}

function showsAgyTurn(rows: readonly string[]): boolean {
  const last = lastNonBlank(rows)
  if (last === undefined || !isAgyCancelFooter(last)) return false
  return rows.some(row => AGY_SPINNER_ROW.test(row))
}
