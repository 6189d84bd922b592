/*
 * Keeps the page's terminals by id and counts resizes, written amounts and write errors, for
 * reading from the browser's console. While the debug switch is off, nothing is registered or
 * counted and the window gets no inspector. The inspector looks terminals up through one helper,
 * so an unknown id gives null instead of an error. Counters are kept apart from the terminals and
 * outlive their removal until they are reset.
 */
import type { Terminal } from '@xterm/xterm'
import { missingInternals } from '../../../shared/emulator/internals'

const terminals = new Map<string, Terminal>()
const ptyResize: Record<string, number> = {}
const writeBytes: Record<string, number> = {}
let writeErrors = 0

/** With ORVANE_TERM_DEBUG set to "1", the page's terminals can be looked into from the browser's console. */
const isTermDebugEnabled = () => window.api.termDebugEnabled

/**
 * A second terminal under the same id takes the place of the first. The inspector is put on the
 * window with the first registration and reads the shared map, so later terminals show up in it by
 * themselves.
 */
export function debugRegisterTerminal(id: string, terminal: Terminal): void {
  if (!isTermDebugEnabled()) return
  terminals.set(id, terminal)
  if (!('__termDebug' in window)) Object.assign(window, { __termDebug: inspector })
}

/**
 * Needs no look at the switch: deleting an id that was never registered does nothing.
 */
export function debugUnregisterTerminal(id: string): void {
  terminals.delete(id)
}

export function debugCountPtyResize(id: string): void {
  if (isTermDebugEnabled()) ptyResize[id] = (ptyResize[id] ?? 0) + 1
}

/**
 * Adds up whatever length the caller passes; an id not seen before starts at 0.
 */
export function debugCountWrite(id: string, length: number): void {
  if (isTermDebugEnabled()) writeBytes[id] = (writeBytes[id] ?? 0) + length
}

export function debugCountWriteError(): void {
  if (isTermDebugEnabled()) writeErrors++
}

/** Answers null for a terminal that the page doesn't show. */
function ask<Answer>(id: string, question: (terminal: Terminal) => Answer): Answer | null {
  const terminal = terminals.get(id)
  return terminal ? question(terminal) : null
}

const inspector = {
  ids: () => [...terminals.keys()],
  state: (id: string) =>
    ask(id, ({ buffer: { active }, rows, cols }) => ({
      viewportY: active.viewportY,
      baseY: active.baseY,
      length: active.length,
      rows,
      cols,
      atBottom: active.viewportY >= active.baseY,
      topLine: active.getLine(active.viewportY)?.translateToString(true) ?? '',
    })),
  text: (id: string, maxLines?: number) =>
    ask(id, ({ buffer: { active } }) => {
      // With 100 lines in the buffer and maxLines 20, reading starts at row 80; a maxLines above
      // the length starts at 0.
      const first = maxLines === undefined ? 0 : Math.max(0, active.length - maxLines)
      const lines: string[] = []
      for (let row = first; row < active.length; row++)
        lines.push(active.getLine(row)!.translateToString(true))
      return lines.join('\n')
    }),
  /** Gives the emulator a text past everything that Orvane has around it; resolves when it has been parsed. */
  write: (id: string, text: string) =>
    ask(id, terminal => new Promise<void>(resolve => terminal.write(text, resolve))),
  selection: (id: string) => ask(id, terminal => terminal.getSelection()),
  scrollLines: (id: string, count: number) => ask(id, terminal => terminal.scrollLines(count)),
  scrollToTop: (id: string) => ask(id, terminal => terminal.scrollToTop()),
  missingInternals: (id: string) => ask(id, missingInternals),
  fontSize: (id: string) => ask(id, terminal => terminal.options.fontSize),
  // Hands out copies, so a result kept in the console doesn't change with later counts and two of
  // them can be compared.
  counters: () => ({
    ptyResize: { ...ptyResize },
    ptyResizeTotal: Object.values(ptyResize).reduce((sum, count) => sum + count, 0),
    writeBytes: { ...writeBytes },
    writeErrors,
  }),
  resetCounters() {
    // The records are constants, so they are emptied key by key rather than replaced.
    for (const counts of [ptyResize, writeBytes]) for (const id of Object.keys(counts)) delete counts[id]
    writeErrors = 0
  },
}
