/** Why something that was asked for sessions was not done, for callers of every kind. */
export class ControlApiError extends Error {
  constructor(
    /** As HTTP has it. */
    readonly status: 400 | 401 | 403 | 404 | 409 | 413 | 500 | 502 | 503,
    /** What callers branch on. */
    readonly code: string,
    /** One sentence for the agent or person that asked. */
    message: string,
    readonly details: Readonly<Record<string, unknown>> = {},
  ) {
    super(message)
  }
}
