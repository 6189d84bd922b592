import type { Application } from '../../platform/application'
import type { Desktop } from '../../platform/desktop'
import type { Updater } from '../../platform/updater'
import type { AgentServices } from '../agent-links/agent-services'
import type { AgentConversations } from '../agent-links/conversations/agent-conversations'
import type { SessionSyncs } from '../agent-links/syncs/session-syncs'
import type { Phone } from '../phone/set-up-phone'
import type { RecordStore } from '../records/store'
import type { WindowMessages } from '../window-messages'
import type { ControlApi } from './control-api'
import type { Organisation } from './organisation'
import type { Schedule } from './schedule'
import type { Status } from './status'
import type { Terminals } from './terminals'
import type { Windows } from './windows'

/** Everything that lives as long as the main process. A file beside this one builds each area. */
export interface Services {
  app: Application
  store: RecordStore
  messages: WindowMessages
  /** There from the start-up on, not while the services are built. */
  desktop: Desktop
  agents: AgentServices
  terminals: Terminals
  /** Finds the conversations that agents have open in the terminals. */
  sessionSyncs: SessionSyncs
  agentConversations: AgentConversations
  status: Status
  organisation: Organisation
  controlApi: ControlApi
  schedule: Schedule
  phone: Phone
  windows: Windows
  updater: Updater
}
