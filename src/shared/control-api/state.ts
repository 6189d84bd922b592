/** What the control API's server tells of itself. */
export interface ControlApiState {
  running: boolean
  /** All three while it runs. */
  port: number | null
  url: string | null
  mcpUrl: string | null
  /** Whoever has it may do everything that the API can. */
  token: string
  /** The file in which scripts find address and token. */
  discoveryPath: string | null
  /** Prints the headers that Claude Code is to send. */
  headersScript: string
  /** Why it doesn't run although it is to, or why scripts can't find it. */
  error?: string
}
