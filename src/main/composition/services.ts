import type { Application } from '../../platform/application'
import type { Desktop } from '../../platform/desktop'
import type { RecordStore } from '../records/store'
import type { WindowMessages } from '../window-messages'
import type { Agents } from './agents'
import type { Terminals } from './terminals'
import type { Windows } from './windows'

/** Everything that lives as long as the main process. One file beside this one builds each area. */
export interface Services {
  app: Application
  store: RecordStore
  messages: WindowMessages
  /** There from the start-up on, not while the services are built. */
  desktop: Desktop
  agents: Agents
  terminals: Terminals
  windows: Windows
}
