import { FRAME_MESSAGE_EVENT, FRAME_PORT_MESSAGE } from '../../../../shared/documents'
import { MessageBudget } from './message-budget'

/**
 * Hears what our script in a frame says, for as long as the page around it can follow; `flooded` takes the frame away then.
 * Answers a function that ends it.
 */
export function hearFrame(
  isFromFrame: (message: MessageEvent) => boolean,
  heard: (message: unknown) => void,
  flooded: () => void,
): () => void {
  const budget = new MessageBudget()
  let isOver = false
  const spend = (tookMs: number, content: number) => {
    if (!budget.isOverWith(performance.now(), tookMs, content)) return
    end()
    flooded()
  }
  const read = ({ data }: MessageEvent<string>) => {
    // Many more may wait.
    if (isOver) return
    const begun = performance.now()
    for (const message of JSON.parse(data)) heard(message)
    spend(performance.now() - begun, data.length)
  }
  const answer = (event: Event) => {
    const { detail: message } = event as CustomEvent<MessageEvent>
    if (!isFromFrame(message)) return
    event.preventDefault()
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = read
    ;(message.source as Window).postMessage(FRAME_PORT_MESSAGE, '*', [port2])
    spend(0, 0)
  }
  const end = () => {
    isOver = true
    window.removeEventListener(FRAME_MESSAGE_EVENT, answer)
  }
  window.addEventListener(FRAME_MESSAGE_EVENT, answer)
  return end
}
