import type { RemoteSessionHosts } from '../records/add-session'

/** Finds the machine for a new session. None is known yet, so every request for one is refused. */
export const newSessionHosts: RemoteSessionHosts = {
  resolve: () => ({ ok: false, error: 'unknown_host' }),
  normalizeTarget: () => null,
  tmuxHeld: () => [],
  claudeAccountFor: async () => undefined,
}
