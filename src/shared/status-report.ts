export type QueueState = 'ok' | 'busy' | 'attention' | 'blocked' | 'error'

/** What the status command that the person set says about queues outside the application. */
export interface StatusReport {
  version: 1
  generatedAt: string
  counts: Record<QueueState, number>
  sources: StatusSource[]
}

export interface StatusSource {
  id: string
  name: string
  what?: string
  state: QueueState
  summary: string
  actions: StatusAction[]
  items: StatusItem[]
  /** Where there is more to read. */
  see?: string
}

export interface StatusAction {
  id: string
  label: string
}

export interface StatusItem {
  id?: string
  text: string
  state?: QueueState
  /** The ids of the actions that it offers right now. */
  actions: string[]
}

export type StatusCommandResult =
  | { configured: false }
  | { configured: true; ok: true; report: StatusReport; durationMs: number; actionsEnabled: boolean }
  | { configured: true; ok: false; error: string; durationMs: number }
