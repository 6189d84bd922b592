import { forgetDrafts } from '../../ui/drafts'

let isDisconnected = false

/** The person has disconnected this phone, which may be in other hands: what was written here goes. */
export function noteDisconnected(): void {
  isDisconnected = true
  forgetDrafts()
}

/** To be called when no field is left: what couldn't be sent any more has come back into them meanwhile. */
export function finishDisconnection(): void {
  if (isDisconnected) forgetDrafts()
  isDisconnected = false
}
