/** A phone ends the connections of a page that was hidden for so long, without a word. */
const AWAY_MS = 5000

type Listener = (wasAway: boolean, isAnswering?: boolean) => void

/**
 * Tells when the page is in sight again, or the network back. `wasAway`: what was open before may be dead. Answers the
 * function that stops it.
 */
export function onPageReturn(listener: Listener): () => void {
  let hiddenAt: number | null = document.hidden ? Date.now() : null
  const hear = (event: Event) => {
    if (document.hidden) {
      hiddenAt ??= Date.now()
      return
    }
    const wasHidden = hiddenAt !== null && Date.now() - hiddenAt >= AWAY_MS
    hiddenAt = null
    listener(wasHidden || event.type !== 'visibilitychange')
  }
  const hearRestored = (event: PageTransitionEvent) => {
    if (event.persisted) hear(event)
  }
  document.addEventListener('visibilitychange', hear)
  window.addEventListener('online', hear)
  window.addEventListener('pageshow', hearRestored)
  return () => {
    document.removeEventListener('visibilitychange', hear)
    window.removeEventListener('online', hear)
    window.removeEventListener('pageshow', hearRestored)
  }
}

const connections = new Set<Listener>()

/** The same for whoever holds a connection, also when the Mac answers again without any of that: `isAnswering`. */
export function onConnectionReturn(listener: Listener): () => void {
  const stop = onPageReturn(listener)
  connections.add(listener)
  return () => {
    stop()
    connections.delete(listener)
  }
}

/** The Mac answers again after it didn't. */
export function tellConnectionBack(): void {
  for (const listener of [...connections]) listener(true, true)
}

const answers = new Set<() => void>()

/** Tells of each answer of the Mac, whoever asked. */
export function onAnswer(listener: () => void): () => void {
  answers.add(listener)
  return () => void answers.delete(listener)
}

/**
 * For whoever got no answer: tells once that the Mac answers. A connection may have broken alone, and nobody else has missed
 * anything.
 */
export function onceAnswering(listener: () => void): () => void {
  const stop = () => {
    stopReturn()
    answers.delete(hear)
  }
  const hear = () => {
    stop()
    listener()
  }
  const stopReturn = onConnectionReturn(hear)
  answers.add(hear)
  return stop
}

export function tellAnswer(): void {
  for (const listener of answers) listener()
}
