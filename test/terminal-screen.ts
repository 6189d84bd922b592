import headless from '@xterm/headless'
import { EmulatorScreen } from '../src/main/terminal/mirror/emulator-screen'

/** The screen of a real terminal emulator that has taken in the text. */
export async function terminalScreen(text: string, size: { cols?: number; rows?: number } = {}) {
  const terminal = new headless.Terminal({ cols: 80, rows: 24, allowProposedApi: true, ...size })
  await new Promise<void>(resolve => terminal.write(text, resolve))
  return new EmulatorScreen(terminal)
}
