/** What React keeps for each element that it drew. */
interface ComponentRecord {
  type: unknown
  return: ComponentRecord | null
}

const RECORD_PREFIXES = ['__reactFiber$', '__reactInternalInstance$']
const MAX_NAMES = 5
const MAX_RECORDS = 200

/** The names of the components around an element, the outermost first. Null where none drew it. */
export function componentSummary(element: Element): string | null {
  const names: string[] = []
  let record = recordOf(element)
  for (let seen = 0; record && seen < MAX_RECORDS && names.length < MAX_NAMES; seen++) {
    const name = componentName(record.type)
    // A component and what wraps it have one name.
    if (name && name !== names[0]) names.unshift(name)
    record = record.return
  }
  return names.join(' > ') || null
}

function recordOf(element: Element): ComponentRecord | null {
  const key = Object.keys(element).find(key => RECORD_PREFIXES.some(prefix => key.startsWith(prefix)))
  return key ? (element as unknown as Record<string, ComponentRecord>)[key]! : null
}

interface ComponentType {
  displayName?: string
  name?: string
  /** What a wrapper wraps. */
  render?: ComponentType
  type?: ComponentType
}

export function componentName(type: unknown): string | null {
  if (typeof type === 'function') {
    const { displayName, name } = type as ComponentType
    return displayName || name || null
  }
  if (typeof type !== 'object' || type === null) return null
  const { displayName, render, type: wrapped } = type as ComponentType
  return displayName || render?.name || (wrapped ? componentName(wrapped) : null)
}
