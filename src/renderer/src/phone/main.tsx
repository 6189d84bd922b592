import { createRoot } from 'react-dom/client'
import { FRAME_MESSAGE_EVENT, mayHear } from '../../../shared/documents'
import { keepDraftsInPage } from '../ui/drafts'
import { registerWorker } from './alerts/push'
import { installBackButton } from './app/back-button'
import { lensOf } from './app/lenses'
import { Mac } from './app/mac'
import { type Place, usePlace } from './app/navigation'
import { PhoneApp } from './app/phone-app'
import { installViewportFix } from './app/viewport'
import { getLastWordsAt, getMe, getSessions } from './requests/client'
import '../design/base.css'
import { moveEndlessTogether } from '../design/endless-motion'
import './phone.css'

// Missing on iPhones before iOS 17.4, which also draw everything that isn't hidden.
Element.prototype.checkVisibility ??= function (this: Element) {
  return this.getClientRects().length > 0
}

// Before the terminal is loaded, which reads whatever is sent to the page.
window.addEventListener(
  'message',
  event => {
    const news = new CustomEvent(FRAME_MESSAGE_EVENT, { cancelable: true, detail: event })
    if (!mayHear(window, event.source, news)) event.stopImmediatePropagation()
  },
  { capture: true },
)

document.documentElement.toggleAttribute('data-no-hover', matchMedia('(hover: none)').matches)
// On iPhones, what takes the focus after a tap would get the ring that is for keys.
const noteTap = (isTap: boolean) => () => document.documentElement.toggleAttribute('data-tapped', isTap)
window.addEventListener('pointerdown', noteTap(true), { capture: true, passive: true })
window.addEventListener('keydown', noteTap(false), { capture: true, passive: true })
installViewportFix()
installBackButton()
registerWorker()
keepDraftsInPage()
moveEndlessTogether()

/** The Board, the memo and a file lie over it. */
const inSight = ({ sessionId, view, panel, memo, file }: Place) =>
  sessionId !== null && panel === null && memo === null && file === null
    ? { sessionId, view: view ?? lensOf(sessionId) }
    : null

const mac = new Mac({ getMe, getSessions, getLastWordsAt }, () => inSight(usePlace.getState()))
usePlace.subscribe((place, before) => {
  const [now, left] = [inSight(place), inSight(before)]
  if (now?.sessionId !== left?.sessionId || now?.view !== left?.view) mac.sightChanged(left)
})
document.addEventListener('visibilitychange', () => {
  if (document.hidden) mac.sightChanged(inSight(usePlace.getState()))
})

createRoot(document.getElementById('root')!).render(<PhoneApp mac={mac} />)
