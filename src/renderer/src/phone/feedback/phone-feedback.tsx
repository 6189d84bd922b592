import { Suspense } from 'react'
import { Awaited, lazyPart } from '../app/lazy-part'
import type { SessionView } from '../app/navigation'
import type { MeWithAccess } from '../settings/phone-chat-settings'

/** What the phone shows at a moment. */
export interface PhoneFeedbackView {
  me: MeWithAccess
  /** Null on the list. */
  sessionId: string | null
  lens: SessionView | null
}

const PhoneFeedbackWidget = lazyPart(() => import('./phone-feedback-widget'))

/** The feedback button, while the Mac's window has one too and this phone may do more than watch. */
export const PhoneFeedback = (view: PhoneFeedbackView) =>
  view.me.feedback && (
    <Suspense fallback={<Awaited />}>
      <PhoneFeedbackWidget {...view} endpoint={view.me.feedback.endpoint} />
    </Suspense>
  )

const KIT_BUTTON_ID = 'tellwick-floating-button'
const OPEN_WAIT_MS = 3000
const LOOK_MS = 50

/** Presses the kit's own button as soon as it is there. Answers whether it came. */
export async function openPhoneFeedback(): Promise<boolean> {
  const end = Date.now() + OPEN_WAIT_MS
  // What lies over the page is going.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  for (;;) {
    const button = document.getElementById(KIT_BUTTON_ID)
    button?.click()
    if (button || Date.now() > end) return button !== null
    await new Promise(resolve => setTimeout(resolve, LOOK_MS))
  }
}
