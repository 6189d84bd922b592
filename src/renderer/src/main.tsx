import { Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { buildPageApi } from '../../bridge/page/page-api'

const api = buildPageApi(window.orvanePlatform!)
Object.assign(window, { api })
const t = new Terminal({ cols: 100, rows: 30 })
t.open(document.getElementById('root')!)
api.onTerminalData('a', d => t.write(d))
await api.createTerminal('a', '/tmp', 100, 30)
t.onData(d => api.writeTerminal('a', d))
t.focus()
