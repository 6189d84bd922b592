/** Tells a listener the path that is shown, at once and whenever the page moves. Answers how to stop that. */
export type RouteWatcher = (listener: (path: string) => void) => () => void

/** A window, or what a host offers in place of one: without a history, the path stays. */
export interface RouteTarget {
  location: { readonly pathname?: string }
  history?: Pick<History, 'pushState' | 'replaceState'>
  addEventListener?(type: 'popstate', listener: () => void): void
  removeEventListener?(type: 'popstate', listener: () => void): void
}

const STEPS = ['pushState', 'replaceState'] as const

/** Pages tell nobody of their own steps, so the history is watched for as long as anybody listens. */
export function createRouteWatcher(target: RouteTarget | null = ownWindow()): RouteWatcher {
  const listeners = new Set<(path: string) => void>()
  let detach = () => {}
  const tell = (listener: (path: string) => void) => {
    try {
      listener(target?.location.pathname || '/')
    } catch {
      // The page goes on, and so do the others.
    }
  }
  const tellAll = () => [...listeners].forEach(tell)
  return listener => {
    // The same function may listen twice.
    const own = (path: string) => listener(path)
    if (listeners.size === 0 && target) detach = attach(target, tellAll)
    listeners.add(own)
    tell(own)
    return () => {
      if (listeners.delete(own) && listeners.size === 0) detach()
    }
  }
}

function attach(target: RouteTarget, moved: () => void): () => void {
  const { history } = target
  target.addEventListener?.('popstate', moved)
  const restore = STEPS.map(step => {
    const own = history?.[step]
    if (!history || !own) return () => {}
    const watched: typeof own = function (this: History, ...args) {
      const answer = own.apply(this, args)
      if (isAttached) moved()
      return answer
    }
    const isInherited = !Object.hasOwn(history, step)
    history[step] = watched
    return () => {
      // Somebody else may have put theirs over it.
      if (history[step] !== watched) return
      if (isInherited) Reflect.deleteProperty(history, step)
      else history[step] = own
    }
  })
  let isAttached = true
  return () => {
    isAttached = false
    target.removeEventListener?.('popstate', moved)
    for (const undo of restore) undo()
  }
}

function ownWindow(): RouteTarget | null {
  return typeof window === 'undefined' || !window.location ? null : window
}

/** Follows the page's own window. */
export const webRouteWatcher = createRouteWatcher()

/** The path alone. */
export const stripQueryHash = (path: string): string => path.split(/[?#]/, 1)[0]!
