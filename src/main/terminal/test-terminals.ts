import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import headless, { type Terminal } from '@xterm/headless'
import { afterAll, expect, onTestFinished, vi } from 'vitest'
import { TerminalMirror } from './mirror/terminal-mirror'
import type { WindowOutput } from './output/window-output'
import { type InputTracker, TerminalManager } from './terminal-manager'

/** The shells' home folder. Its start-up file makes them quick and alike everywhere. */
export const home = mkdtempSync(join(tmpdir(), 'orvane-terminals-'))
writeFileSync(join(home, '.bash_profile'), "PS1='$ '; bind 'set enable-bracketed-paste off' 2>/dev/null")
// A killed shell may write its history for a moment longer.
afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }))
process.env['HOME'] = home

/** A window whose page can be told to take its time. */
class TestWindow implements WindowOutput {
  readonly cleared: string[] = []
  isSlow = false
  private readonly views = new Map<string, ((text: string) => void)[]>()
  private readonly untaken: (() => void)[] = []

  terminalData(id: string, texts: string[], taken: () => void): void {
    for (const view of this.views.get(id) ?? []) view(texts.join(''))
    this.untaken.push(taken)
    if (!this.isSlow) this.catchUp()
  }

  terminalClear(id: string): void {
    this.cleared.push(id)
  }

  listen(id: string, view: (text: string) => void): void {
    this.views.set(id, [...(this.views.get(id) ?? []), view])
  }

  catchUp(): void {
    this.isSlow = false
    for (const taken of this.untaken.splice(0)) taken()
  }
}

/** A host with real shells and a mirror of them, until the test ends. */
export function startHost(tracker?: InputTracker) {
  const window = new TestWindow()
  const host = new TerminalManager(window, tracker)
  const mirror = new TerminalMirror(host)
  host.setHistoryProvider({
    prepare: async () => {},
    snapshot: id => mirror.snapshot(id),
    clear: id => mirror.clear(id),
  })
  onTestFinished(async () => {
    await host.killAll()
    mirror.disposeAll()
  })

  const attach = (id: string) => host.attachView(id, home, 80, 30, 'bash')
  /** Attaches as a page does, and answers the emulator that shows the terminal there. */
  const openView = async (id = 'a'): Promise<Terminal> => {
    const { snapshot, snapshotSize, attachToken } = await attach(id)
    const view = new headless.Terminal({
      ...(snapshotSize ?? { cols: 80, rows: 30 }),
      scrollback: 100_000,
      scrollOnEraseInDisplay: true,
      allowProposedApi: true,
    })
    view.write(snapshot ?? '')
    window.listen(id, text => view.write(text))
    host.releaseHold(id, attachToken)
    await new Promise<void>(resolve => view.write('', resolve))
    return view
  }
  const run = (command: string, id = 'a') => host.writeInput(id, `${command}\r`)
  return { window, host, mirror, attach, openView, run }
}

/** All lines that an emulator holds. */
export function linesOf({ buffer }: Terminal): string[] {
  return Array.from({ length: buffer.active.length }, (_, index) =>
    buffer.active.getLine(index)!.translateToString(true).trimEnd(),
  )
}

/** Waits until an assertion holds; shells take their time on a busy machine. */
export function eventually(assertion: () => unknown): Promise<unknown> {
  return vi.waitFor(assertion, { timeout: 15_000, interval: 20 })
}

export async function showsLine(view: Terminal, line: string): Promise<void> {
  await eventually(() => expect(linesOf(view)).toContain(line))
}
