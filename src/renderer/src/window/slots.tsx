import type { ComponentType } from 'react'
import type { TerminalSession } from '../../../shared/records/workspaces'
import { FeedbackGate } from '../feedback/feedback-gate'
import { ChatFilePreview } from '../files/chat-file-preview'
import { Welcome } from '../first-run/welcome'
import { SessionMemo } from '../memo/session-memo'
import { PluginHeaderButtons } from '../plugins/plugin-header-buttons'
import { PluginsHeaderButton } from '../plugins/plugins-header-button'
import { SessionLabelsHost } from '../session-parts/labels/labels-host'
import { PageSessionMenuHost } from '../session-parts/menu/page-session-menu'
import { requestGoToFolder } from '../sidebar/reveal-session'
import { StatusBar } from '../status-bar/status-bar'
import { Boundary } from '../ui/boundary'
import { laterPart } from '../ui/later-part'
import { UpdateNotice } from '../updates/update-notice'
import { SessionChat } from './session-area/session-chat'
import { DocPanes } from './split/doc-panes'

export interface SessionLayerProps {
  session: TerminalSession
  workspaceId: string
  /** The session is on screen. */
  visible: boolean
}

const GitPanel = laterPart(() => import('../source-control/panel/git-panel'), 'GitPanel')
const ReviewDialog = laterPart(() => import('../source-control/review/review-dialog'), 'ReviewDialog')
const FileSearch = laterPart(() => import('../files/search/file-search'), 'FileSearch')
const SettingsDialog = laterPart(() => import('../settings/settings-dialog'), 'SettingsDialog')
const PageSessionMenu = () => <PageSessionMenuHost onGoToFolder={requestGoToFolder} />

/**
 * The places of the window that features fill. A feature adds its component to a list here and reads what it needs
 * from the window's model; the layout stays as it is.
 */
const SLOTS = {
  /** Beside the path of the session in the header. */
  headerActions: [PluginHeaderButtons, PluginsHeaderButton] as ComponentType[],
  /** Over the sessions: pages, panes and their headers. */
  sessionArea: [DocPanes] as ComponentType[],
  /** Below the session area. */
  statusBar: [StatusBar] as ComponentType[],
  /** Over the whole window: dialogs and panels that are closed most of the time. */
  dialogs: [
    PageSessionMenu,
    SessionLabelsHost,
    ChatFilePreview,
    Welcome,
    UpdateNotice,
    FeedbackGate,
  ] as ComponentType[],
  /** Like these, but not there before the first picture. What opens them is kept until then. */
  laterDialogs: [GitPanel, ReviewDialog, FileSearch, SettingsDialog] as ComponentType[],
}

/** Over one session's terminal, from the back to the front: its chat, its memo. */
const SESSION_LAYERS: ComponentType<SessionLayerProps>[] = [SessionChat, SessionMemo]

export function Slot({ name }: { name: keyof typeof SLOTS }) {
  return SLOTS[name].map(Component => (
    <Boundary key={Component.name}>
      <Component />
    </Boundary>
  ))
}

export function SessionLayers(props: SessionLayerProps) {
  return SESSION_LAYERS.map(Component => (
    <Boundary key={Component.name}>
      <Component {...props} />
    </Boundary>
  ))
}
