/** A machine that sessions can run on. */
export interface RemoteHost {
  id: string
  name: string
  /** As typed: an ssh alias, a user and host, or an ssh address. */
  target: string
  /** Offered for new sessions. */
  enabled: boolean
  /** Where new sessions start; the home folder by default. */
  defaultCwd?: string
  /** The Claude account of new sessions; the host's own login by default. */
  claudeAccount?: { mode: 'oxsw' } | { mode: 'fixed'; name: string }
  createdAt: number
  updatedAt?: number
  /** Left out for hosts that were added in the window. */
  addedBy?: 'api'
}
