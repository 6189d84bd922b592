import { selectedWords } from '../markdown/folded-lines'

/** The words that a right click in a chat is about: what is selected, else the inline code under the pointer. */
export function chatMenuText(target: Element, scope: Element): string | null {
  const code = target.closest('code')
  const selection = document.getSelection()
  const selected = selection && selectedWords(selection).trim()
  if (selected && selection!.rangeCount > 0) {
    const range = selection!.getRangeAt(0)
    if (scope.contains(range.startContainer) && (!code || range.intersectsNode(code))) return selected
  }
  if (!code || code.closest('pre')) return null
  return code.textContent.trim() || null
}

const MAX_LINE_LENGTH = 1024

export const isSingleLine = (text: string) => text.length <= MAX_LINE_LENGTH && !/[\r\n]/.test(text)

const ADDRESS = /^https?:\/\/\S+$/i
const HOST = /^www\.(?:[\w-]+\.)+[a-z]{2,}(?:[/:?#]\S*)?$/i

/** The address that a text stands for; null when it isn't one. */
export function addressIn(text: string): string | null {
  if (ADDRESS.test(text)) return text
  return HOST.test(text) ? `https://${text}` : null
}
