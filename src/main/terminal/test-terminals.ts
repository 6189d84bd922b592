import { existsSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import headless, { type Terminal } from '@xterm/headless'
import { expect, onTestFinished } from 'vitest'
import { eventually } from '../../../test/eventually'
import { HISTORY_LINES } from '../../shared/emulator/waiting-output'
import { TerminalMirror } from './mirror/terminal-mirror'
import type { WindowOutput } from './output/window-output'
import { type InputTracker, TerminalManager } from './terminal-manager'

/** A window whose page can be told to take its time. */
class TestWindow implements WindowOutput {
  readonly cleared: string[] = []
  isSlow = false
  private readonly views = new Map<string, ((text: string) => void)[]>()
  private readonly untaken: (() => void)[] = []

  /**
   * Views get the text at once even when the window is slow; only the confirmation waits. Until
   * `taken` is called, the text counts towards the terminal's backlog.
   */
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
    // splice empties the list before the first call, so each confirmation is given once, even if a
    // call brings new output.
    for (const taken of this.untaken.splice(0)) taken()
  }
}

/** Makes the shells quick and alike everywhere. */
const PROFILE = "PS1='$ '; bind 'set enable-bracketed-paste off' 2>/dev/null"

/** A host with real shells and a mirror of them, until the test ends. */
export function startHost(tracker?: InputTracker) {
  const profile = join(homedir(), '.bash_profile')
  // A profile that is already there is left as it is.
  if (!existsSync(profile)) writeFileSync(profile, PROFILE)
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

  const attach = (id: string) => host.attachView(id, homedir(), 80, 30, 'bash')
  /** Attaches as a page does, and answers the emulator that shows the terminal there. */
  const openView = async (id = 'a'): Promise<Terminal> => {
    // The order matters: the snapshot is written first, then the view listens, and only then is
    // the hold released. Released earlier, held output would find no listener and be missing from
    // the view.
    const { snapshot, snapshotSize, attachToken } = await attach(id)
    const view = new headless.Terminal({
      ...(snapshotSize ?? { cols: 80, rows: 30 }),
      scrollback: HISTORY_LINES,
      scrollOnEraseInDisplay: true,
      allowProposedApi: true,
    })
    view.write(snapshot ?? '')
    window.listen(id, text => view.write(text))
    host.releaseHold(id, attachToken)
    // The emulator takes writes in order but works through them later, so the callback of an empty
    // write tells that the snapshot has been drawn.
    await new Promise<void>(resolve => view.write('', resolve))
    return view
  }
  const run = (command: string, id = 'a') => host.writeInput(id, `${command}\r`)
  return { window, host, mirror, attach, openView, run }
}

/** All lines that an emulator holds. */
export function linesOf({ buffer }: Terminal): string[] {
  // Covers the scrollback as well as the visible rows. Trailing blanks are cut, so an expected
  // line must not end in spaces.
  return Array.from({ length: buffer.active.length }, (_, index) =>
    buffer.active.getLine(index)!.translateToString(true).trimEnd(),
  )
}

export async function showsLine(view: Terminal, line: string): Promise<void> {
  await eventually(() => expect(linesOf(view)).toContain(line))
}
