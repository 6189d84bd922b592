/** Why something that was asked for sessions was not done, for callers of every kind. */
export class Refusal extends Error {
  constructor(
    /** What callers branch on. */
    readonly code: string,
    /** One sentence for the agent or person that asked. */
    message: string,
    readonly details: Readonly<Record<string, unknown>> = {},
  ) {
    super(message)
  }
}
