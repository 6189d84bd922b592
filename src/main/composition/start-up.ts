import { fixPath } from '../login-shell/fix-path'
import type { Services } from './services'

/** Turns the built services into a running application. */
export async function startUp({ app, terminals, windows }: Services): Promise<void> {
  await fixPath(app.system)
  windows.start()
  app.on('will-quit', () => terminals.host.killAll())
  await windows.application.createWindow()
}
