/** Whether one of an agent's hooks leads to Orvane. */
export interface HookTargetState {
  installed: boolean
  /** The person's own command, which ours runs in turn. */
  wrapped?: string
  error?: string
  /** The target doesn't apply on this machine. */
  skipped?: boolean
  skipReason?: string
}

export interface HookInstallState {
  claudeHooks: HookTargetState
  claudeStatusLine: HookTargetState
  codexNotify: HookTargetState
}
