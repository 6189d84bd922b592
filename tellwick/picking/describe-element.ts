import { componentSummary } from './components'
import { SOURCE_ATTR } from './source-attribute'

/** One element, so that a developer knows which was meant without seeing the screen. */
export interface ElementDescription {
  tag: string
  id: string | null
  className: string | null
  text: string | null
  /** In pixels of the window. */
  boundingBox: Box | null
  /** Those that tell something, and the components that drew the element. */
  attributes: Readonly<Record<string, string>>
  selector: string | null
}

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** Marks all that the kit draws. */
export const OWN_UI_ATTR = 'data-tellwick'
/** The attribute of a description that names the components around the element. */
export const COMPONENTS = 'react-components'

const ELEMENT_TEXT_MAX_CHARS = 200
const SELECTOR_MAX_DEPTH = 8
const KEPT_ATTRS = ['id', 'class', 'name', 'type', 'role', 'href', 'aria-label', 'data-testid', SOURCE_ATTR]

export function describeElement(element: Element): ElementDescription {
  const { x, y, width, height } = element.getBoundingClientRect()
  const kept = KEPT_ATTRS.filter(name => element.hasAttribute(name))
  const components = componentSummary(element)
  return {
    tag: element.localName,
    id: element.getAttribute('id'),
    className: element.getAttribute('class'),
    text: visibleText(element),
    boundingBox: { x, y, width, height },
    attributes: {
      ...Object.fromEntries(kept.map(name => [name, element.getAttribute(name)!])),
      ...(components && { [COMPONENTS]: components }),
    },
    selector: cssSelectorPath(element),
  }
}

/** Also of another document, whose elements are of kinds of their own. */
export const isElement = (target: unknown): target is Element =>
  (target as Node | null)?.nodeType === Node.ELEMENT_NODE

export const isOwnUi = (target: unknown) => isElement(target) && target.closest(`[${OWN_UI_ATTR}]`) !== null

/**
 * Marks what may show secrets in pieces, such as a terminal, with a name for it. The host tells in its own way what stands
 * there.
 */
const PRIVATE_ATTR = 'data-twk-private'

function visibleText(element: Element): string | null {
  const around = element.closest(`[${PRIVATE_ATTR}]`)
  if (around) return around.getAttribute(PRIVATE_ATTR)
  if (element.querySelector(`[${PRIVATE_ATTR}]`)) return null
  return textIn(element).replace(/\s+/g, ' ').trim().slice(0, ELEMENT_TEXT_MAX_CHARS) || null
}

/** What is drawn there, but for the kit itself. */
function textIn(node: Node): string {
  if (!isElement(node)) return node.nodeType === Node.TEXT_NODE ? node.textContent! : ''
  if (isOwnUi(node) || !node.checkVisibility()) return ''
  if (node.querySelector(`[${OWN_UI_ATTR}]`)) return Array.from(node.childNodes, textIn).join(' ')
  // biome-ignore lint/performance/useDomNodeTextContent: what isn't drawn, nobody has seen
  return 'innerText' in node ? String(node.innerText) : (node.textContent ?? '')
}

/** Begins at the nearest element that is the only one of its kind. */
function cssSelectorPath(element: Element): string {
  const steps: string[] = []
  for (let current: Element | null = element; current; current = current.parentElement) {
    const { localName, id, parentElement } = current
    if (localName === 'html' || localName === 'body') return [localName, ...steps].join(' > ')
    if (id) return [`#${CSS.escape(id)}`, ...steps].join(' > ')
    const alike = [...(parentElement?.children ?? [])].filter(other => other.localName === localName)
    const position = alike.length > 1 ? `:nth-of-type(${alike.indexOf(current) + 1})` : ''
    steps.unshift(localName + position)
    if (steps.length === SELECTOR_MAX_DEPTH) break
  }
  return steps.join(' > ')
}
