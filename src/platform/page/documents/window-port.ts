import { MAX_FRAME_TEXT } from '../../../shared/documents'
import { listen } from './listeners'

/**
 * Answers the function with which our script speaks to the page around. Any script in the page can have us say anything, but
 * never more than that page can read at once. So none may get hold of the port, whichever of the browser's functions it replaces.
 */
export function speakToWindow(): (message: object) => void {
  const { apply } = Reflect
  const around = parent
  const { stringify } = JSON
  const { stopImmediatePropagation } = Event.prototype
  const { postMessage, close } = MessagePort.prototype
  const getter = (name: keyof MessageEvent) =>
    Object.getOwnPropertyDescriptor(MessageEvent.prototype, name)!.get!
  const [ports, source] = [getter('ports'), getter('source')]

  let port: MessagePort | undefined
  let unsaid = ''
  const send = (text: string) => apply(postMessage, port!, [text])
  listen(
    'message',
    event => {
      const given = apply(source, event, []) === around && apply(ports, event, [])[0]
      if (!given) return
      apply(stopImmediatePropagation, event, [])
      if (port) apply(close, port, [])
      port = given
      if (unsaid) send(`[${unsaid}]`)
      unsaid = ''
    },
    { capture: true },
  )
  return message => {
    const text = stringify(message)
    if (typeof text !== 'string' || text.length + unsaid.length > MAX_FRAME_TEXT) return
    if (port) return send(`[${text}]`)
    // Answered with a port. Elsewhere than in Orvane, the message itself is read.
    around.postMessage(message, '*')
    unsaid += unsaid ? `,${text}` : text
  }
}
