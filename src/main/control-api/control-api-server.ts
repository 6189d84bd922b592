import type { ControlApiSettings } from '../../shared/records/settings'

export interface ControlApiState {
  running: boolean
  error?: string
}

/** Answers agents and scripts on this machine. It cannot listen yet. */
export class ControlApiServer {
  async apply({ enabled }: ControlApiSettings): Promise<ControlApiState> {
    if (!enabled) return { running: false }
    return { running: false, error: 'The control API is not available yet in this version of Orvane' }
  }

  async stop(): Promise<void> {}
}
