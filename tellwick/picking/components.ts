/** What React keeps for each element that it drew. */
interface ComponentRecord {
  /** With its own `displayName`; `type` is what a wrapper has come to. */
  elementType?: unknown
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
    const name = componentName(record.elementType ?? record.type)
    // A component and what wraps it have one name.
    if (name && name !== names[0] && !isFrameworkName(name)) names.unshift(name)
    record = record.return
  }
  return names.join(' > ') || null
}

function recordOf(element: Element): ComponentRecord | null {
  const key = Object.keys(element).find(key => RECORD_PREFIXES.some(prefix => key.startsWith(prefix)))
  return key ? (element as unknown as Record<string, ComponentRecord>)[key]! : null
}

/** Frameworks with a router wrap every page in these, and they say nothing of the page. */
const FRAMEWORK_NAMES = new Set([
  ...['Root', 'ServerRoot', 'Router', 'AppRouter', 'AppRouterAnnouncer', 'HistoryUpdater', 'HotReload'],
  ...['OuterLayoutRouter', 'InnerLayoutRouter', 'RenderFromTemplateContext', 'TemplateContext'],
  ...['ScrollAndFocusHandler', 'InnerScrollAndFocusHandler', 'ClientPageRoot', 'ClientSegmentRoot'],
  ...['ErrorBoundary', 'ErrorBoundaryHandler', 'RootErrorBoundary', 'GlobalError', 'LoadingBoundary'],
  ...['RedirectBoundary', 'RedirectErrorBoundary', 'HandleRedirect', 'NotFoundBoundary'],
  ...['HTTPAccessFallbackBoundary', 'HTTPAccessFallbackErrorBoundary', 'MetadataBoundary'],
  ...['MetadataOutlet', 'ViewportBoundary', 'OutletBoundary', 'AppDevOverlay'],
])
const FRAMEWORK_PREFIX = '__next'

const isFrameworkName = (name: string) => FRAMEWORK_NAMES.has(name) || name.startsWith(FRAMEWORK_PREFIX)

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
