/*
 * Reports the state of a control API that never runs: port and addresses stay null, and only the
 * token and the error vary.
 */
import type { ControlApiState } from '../../shared/control-api/state'
import type { ControlApiSettings } from '../../shared/records/settings'
import type { ControlApiToken } from './token'

/** Answers agents and scripts on this machine. It cannot listen yet. */
export class ControlApiServer {
  private error: string | undefined

  constructor(private readonly token: ControlApiToken) {}

  state(): ControlApiState {
    return {
      running: false,
      port: null,
      url: null,
      mcpUrl: null,
      token: this.token.read(),
      discoveryPath: null,
      ...(this.error && { error: this.error }),
    }
  }

  async apply({ enabled }: ControlApiSettings): Promise<ControlApiState> {
    // Switching it on leaves a message in the state instead of failing; switching it off clears
    // the message, and `state` then has no `error` key.
    this.error = enabled ? 'The control API is not available yet in this version of Orvane' : undefined
    return this.state()
  }

  /**
   * Renewed before the state is read, so the answer carries the new token.
   */
  regenerateToken(): ControlApiState {
    this.token.renew()
    return this.state()
  }

  async stop(): Promise<void> {}
}
