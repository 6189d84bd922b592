import { contentSize } from './content-size'
import { MessageBudget, MOST_CONTENT } from './message-budget'

/**
 * Hears what the page in a frame says, for as long as the page around it can follow; `flooded` must take the frame away at once,
 * for much more may wait. Answers a function that ends it.
 */
export function hearFrame(
  isFromFrame: (event: MessageEvent) => boolean,
  heard: (message: unknown) => void,
  flooded: () => void,
): () => void {
  const budget = new MessageBudget()
  const listen = (event: MessageEvent) => {
    if (!isFromFrame(event)) return
    const begun = performance.now()
    const content = contentSize(event.data, MOST_CONTENT)
    if (content <= MOST_CONTENT) heard(event.data)
    const now = performance.now()
    if (!budget.isOverWith(now, now - begun, content)) return
    end()
    flooded()
  }
  const end = () => window.removeEventListener('message', listen)
  window.addEventListener('message', listen)
  return end
}
