import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { buildPageApi } from '../../bridge/page/page-api'
import './design/base.css'
import { moveEndlessTogether } from './design/endless-motion'
import { guardAim, noteSight } from './ui/aim'
import { App } from './window/app'
import { startWindow } from './window/start-up'

Object.assign(window, { api: buildPageApi(window.orvanePlatform!, noteSight) })
guardAim()
moveEndlessTogether()

/** Drawn once with its sessions, the window stands sooner than drawn without them first. */
const SESSIONS_COME_WITHIN_MS = 100

const pause = new Promise(resolve => setTimeout(resolve, SESSIONS_COME_WITHIN_MS))
void Promise.race([startWindow(), pause]).finally(() => {
  const root = createRoot(document.getElementById('root')!)
  // The terminal opens before the first paint, not after it.
  flushSync(() => root.render(<App />))
})
