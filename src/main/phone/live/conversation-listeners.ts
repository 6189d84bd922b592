type Listener = (revision: number) => void

/** Tells who shows a conversation outside the windows that it changed. */
export class ConversationListeners {
  private readonly listeners = new Map<string, Set<Listener>>()

  /** Answers how to end it. */
  add(sessionId: string, listener: Listener): () => void {
    const listeners = this.listeners.get(sessionId) ?? new Set()
    this.listeners.set(sessionId, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      if (listeners.size === 0 && this.listeners.get(sessionId) === listeners)
        this.listeners.delete(sessionId)
    }
  }

  emit(sessionId: string, revision: number): void {
    for (const listener of this.listeners.get(sessionId) ?? []) listener(revision)
  }
}
