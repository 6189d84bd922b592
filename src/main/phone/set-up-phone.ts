export interface Phone {
  server: { stop(): Promise<void> }
  start(): Promise<void>
  forgetSession(sessionId: string): void
}

/** Serves paired phones. None can be paired yet, and nothing listens. */
export function setupPhone(): Phone {
  return {
    server: { stop: async () => {} },
    start: async () => {},
    forgetSession: () => {},
  }
}
