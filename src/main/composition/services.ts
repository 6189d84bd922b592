import type { Application } from '../../platform/application'
import type { Desktop } from '../../platform/desktop'
import type { Updater } from '../../platform/updater'
import type { AgentServices } from '../agent-links/agent-services'
import type { AgentConversations } from '../agent-links/conversations/agent-conversations'
import type { SessionSyncs } from '../agent-links/syncs/session-syncs'
import type { ConversationService } from '../conversation/conversation-service'
import type { Drafts } from '../drafts/drafts'
import type { Hands } from '../new-sessions/hands'
import type { PluginManager } from '../plugins/plugin-manager'
import type { RecordStore } from '../records/store'
import type { CronService } from '../schedule/cron-service'
import type { LoopManager } from '../schedule/loop-manager'
import type { ApiInputLog } from '../typing/input-log/api-input-log'
import type { UsageTracker } from '../usage/usage-tracker'
import type { WindowMessages } from '../window-messages'
import type { ControlApi } from './control-api'
import type { Dictation } from './dictation'
import type { Hooks } from './hooks'
import type { Monitor } from './monitor'
import type { Organisation } from './organisation'
import type { Phone } from './phone'
import type { Remote } from './remote'
import type { Status } from './status'
import type { Terminals } from './terminals'
import type { Windows } from './windows'

/** Everything that lives as long as the main process. */
export interface Services {
  app: Application
  desktop: Desktop
  store: RecordStore
  messages: WindowMessages
  /** What is being written anywhere. */
  drafts: Drafts
  crons: CronService
  loops: LoopManager
  phone: Phone
  /** What the agents' own hooks tell. */
  hooks: Hooks
  status: Status
  agents: AgentServices
  terminals: Terminals
  /** Sessions on other machines. */
  remote: Remote
  usage: UsageTracker
  monitor: Monitor
  /** Finds the conversations that agents have open in the terminals. */
  sessionSyncs: SessionSyncs
  agentConversations: AgentConversations
  organisation: Organisation
  /** Type into sessions and open them, for whoever isn't at the window. */
  hands: Hands
  /** What was typed so. */
  apiInputs: ApiInputLog
  controlApi: ControlApi
  /** The conversations behind all chats. */
  chats: ConversationService
  dictation: Dictation
  plugins: PluginManager
  windows: Windows
  updater: Updater
}
