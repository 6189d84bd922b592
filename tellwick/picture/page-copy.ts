/** What is out of sight, with its size; and what is scrolled, with how far. */
const FAR_ATTR = 'data-twk-far'
const SCROLLED_ATTR = 'data-twk-scrolled'

/** A copy begins all motion anew, and what it takes to be out of sight has no size yet. */
const AT_REST =
  '* { content-visibility: visible !important; animation: none !important; transition: none !important }'

/** Marks the page while it is copied, so that the copy can be made to look the same. */
export function markPage() {
  const marked: Element[] = []
  markIn(document.body, marked)
  return {
    /** Long chats are mostly out of sight. What is needn't be copied, but must take its room. */
    isLeftOut: (element: Element) => element.parentElement?.hasAttribute(FAR_ATTR) === true,
    settle: (copy: Document) => {
      const still = copy.createElement('style')
      still.textContent = AT_REST
      copy.head.append(still)
      copy.querySelectorAll<HTMLElement>(`[${FAR_ATTR}]`).forEach(keepSize)
      copy.querySelectorAll<HTMLInputElement>(':placeholder-shown').forEach(fillWithPlaceholder)
      // Only now everything has its height.
      for (const element of copy.querySelectorAll(`[${SCROLLED_ATTR}]`)) {
        const [left = 0, top = 0] = element.getAttribute(SCROLLED_ATTR)!.split(' ').map(Number)
        element.scrollTo({ left, top, behavior: 'instant' })
      }
    },
    remove() {
      for (const element of marked) {
        element.removeAttribute(FAR_ATTR)
        element.removeAttribute(SCROLLED_ATTR)
      }
    },
  }
}

function markIn(element: Element, marked: Element[]): void {
  for (const child of element.children) {
    const { top, bottom, left, right, width, height } = child.getBoundingClientRect()
    const isFar = bottom < 0 || top > innerHeight || right < 0 || left > innerWidth
    if (child.scrollLeft !== 0 || child.scrollTop !== 0) {
      child.setAttribute(SCROLLED_ATTR, `${child.scrollLeft} ${child.scrollTop}`)
      marked.push(child)
    }
    if (!isFar || child.childElementCount === 0) markIn(child, marked)
    else if (getComputedStyle(child).display !== 'inline') {
      child.setAttribute(FAR_ATTR, `${width} ${height}`)
      marked.push(child)
    }
  }
}

function keepSize(element: HTMLElement): void {
  const [width, height] = element.getAttribute(FAR_ATTR)!.split(' ')
  Object.assign(element.style, {
    boxSizing: 'border-box',
    width: `${width}px`,
    height: `${height}px`,
    flex: 'none',
    overflow: 'hidden',
  })
}

/** Only what a field holds is drawn. */
function fillWithPlaceholder(field: HTMLInputElement): void {
  if (field.type === 'password') return
  const { color } = field.ownerDocument.defaultView!.getComputedStyle(field, '::placeholder')
  field.value = field.placeholder
  field.style.color = color
}
