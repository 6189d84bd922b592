import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import * as pty from 'node-pty'
import { Application } from '../platform/application'
import { startDesktop } from '../platform/desktop'
import { claimSingleInstance } from '../platform/single-instance'
import type { WindowLayer } from '../platform/windows'
import { WindowMessages } from './window-requests'

let desktop: Awaited<ReturnType<typeof startDesktop>> | undefined
const app = new Application(
  { name: 'Orvane', id: 'com.orvane.app', version: '0.1.0', isPackaged: false, resourcesFolder: fileURLToPath(new URL('..', import.meta.url)) },
  process.platform, process.env, () => desktop?.browser.close(),
)
if (!(await claimSingleInstance(app.paths.userData, () => app.emit('activate')))) process.exit(0)
app.quitOnSignals()
let windows: WindowLayer | null = null
const messages = new WindowMessages(() => windows)
messages.handle('getAppVersion', () => app.identity.version)
const shells = new Map<string, pty.IPty>()
messages.handle('createTerminal', (_c, id, cwd, cols, rows) => {
  const p = pty.spawn('bash', ['-l'], { cols, rows, cwd, name: 'xterm-256color' })
  shells.set(id, p)
  p.onData(d => messages.broadcast('terminalData', id, d))
  return { existed: false, snapshot: null, snapshotSize: null, attachToken: 1 }
})
messages.listen('writeTerminal', (_c, id, data) => shells.get(id)?.write(data))
desktop = await startDesktop(app, { takenKeys: [{ keys: ['=', '+', '-', '0'], primary: true }], facts: { termDebugEnabled: false } })
windows = desktop.windows
windows.on('opened', w => {
  messages.attend(w)
  w.on('key', k => console.log('key', k.key, k.type)); w.on('focus', () => console.log('focus')); w.on('blur', () => console.log('blur'))
  w.on('load-failed', (...a) => console.log('fail', a)); w.on('gone', (...a) => console.log('gone', a)); w.on('ready', () => console.log('ready')); w.on('loaded', () => console.log('loaded'))
  w.on('open-request', a => console.log('open', a)); w.on('closed', () => console.log('closed'))
})
windows.on('all-closed', () => app.quit())
await windows.open('/index.html', { width: 1200, height: 800 })
console.log('open', join('a'))
