/*
 * Turns the output of a session into the plain text that an agent reads. Notes stand above the
 * mode line, the untouched screen lines below it, and a suggestion comes last, so that it isn't
 * taken for typed input.
 */
import type { SessionOutput } from '../reading/screens'

type Output = SessionOutput & { timedOut?: boolean; waitedMs?: number; sleptMs?: number }

/** A screen as an agent reads it: what is known about it, and its lines as they are. */
export function formatScreen(output: Output): string {
  const { session, mode, cols, rows, lines, suggestion } = output
  const size = cols === null || rows === null ? '' : `, ${cols}x${rows}`
  return [
    `session ${session.id} (${session.name}) · state: ${session.state} · awaitingInput: ${session.awaitingInput}`,
    ...waited(output),
    ...(session.screenPartial
      ? ['screen copy started mid-session: output printed before that is missing']
      : []),
    `--- ${mode} (${lines.length} lines${size}) ---`,
    ...lines,
    ...(suggestion
      ? [`--- input box shows a suggestion (dim text, not typed by anyone): ${suggestion} ---`]
      : []),
  ].join('\n')
}

/**
 * A missing timedOut means that nobody waited, so no line is added. Times are rounded to tenths:
 * 1250 ms gives "1.3s".
 */
function waited({ timedOut, waitedMs = 0, sleptMs = 0 }: Output): string[] {
  if (timedOut === undefined) return []
  const late = timedOut ? ' · TIMED OUT (still busy)' : ''
  const slept = sleptMs > 0 ? ` · the machine slept ${Math.round(sleptMs / 1000)}s of that` : ''
  return [`waited ${Math.round(waitedMs / 100) / 10}s${late}${slept}`]
}
