/*
 * Describes the settings as data: named groups hold pages, and a page ties an id, a label and an
 * icon to the component that draws it and to the words that find its rows. The nested table is the
 * one source: the flat list is derived from it once, when the module loads, and the lookup by id
 * goes through that list. The order written here is therefore the order of both, and the first
 * page is also the fallback for an id that matches none. Nothing here is drawn or searched;
 * components are only referred to, and the settings reach them later as props.
 */
import {
  Bot,
  CodeXml,
  GitBranch,
  Keyboard,
  MessageSquare,
  Monitor,
  PanelLeft,
  Play,
  Puzzle,
  Repeat,
  Server,
  Settings,
  Smartphone,
  SquareTerminal,
} from 'lucide-react'
import type { ComponentType } from 'react'
import { laterPart } from '../ui/later-part'
import { isMac } from '../ui/mac'
import { GitHubMark } from '../ui/marks/github-mark'
import { AgentsSection } from './agents/agents-section'
import { ChatViewSettings } from './chat/chat-section'
import { EditorSection } from './editor-section'
import { GeneralSection } from './general-section'
import { KeyboardSection } from './keyboard/keyboard-section'
import { PhoneSection } from './phone/phone-section'
import { PluginsSection } from './plugins/plugins-section'
import { PortsSection } from './ports-section'
import { RemoteHostsSection } from './remote-hosts/remote-hosts-section'
import type { SectionProps } from './section'
import { SidebarSection } from './sidebar-section'
import { GitSection } from './source-control/git-section'
import { GitHubSection } from './source-control/github-section'
import { TemplatesSection } from './templates/templates-section'
import { TerminalSection } from './terminal/terminal-section'

/** It reads patterns as they are counted, and what that takes is large. */
const LoopSection = laterPart(() => import('./loop-section'), 'LoopSection')

/**
 * One page of the settings. The table is read-only data built at load, so a page can't depend on
 * the current settings here; what depends on them belongs in the Section. What depends on the
 * platform can be decided in the table, as the chat page does: its two dictation rows are spread
 * in only when isMac holds, and spreading false adds nothing, so elsewhere those keys don't exist
 * at all.
 */
export interface Category {
  /**
   * What findCategory compares, exactly and with regard to case: 'github' finds the page, 'GitHub'
   * doesn't. It has to be unique across all groups, not just within its own, since the groups are
   * flattened and the first match wins. A renamed id makes callers that still use the old one land
   * on the first page, without an error.
   */
  id: string
  /**
   * Text for people only. It may differ from the id, as 'Git (Local)' does from 'git', so it can
   * change without breaking a lookup.
   */
  label: string
  /**
   * A component, not an element: whoever draws it chooses the size. Asking for no more than a size
   * is what lets GitHubMark stand in the same field as the icons from lucide-react.
   */
  Icon: ComponentType<{ size: number }>
  /**
   * Left out, it counts as not set. In this table only 'remote-hosts' and 'plugins' have it.
   */
  isPreview?: boolean
  /**
   * Takes the same props whatever the page, so one place can draw any of them without knowing
   * which it is. Most are imported together with this module. LoopSection goes through laterPart
   * with a dynamic import instead, so its code isn't pulled in just because the table is read; a
   * plain import of './loop-section' anywhere in this module would undo that.
   */
  Section: ComponentType<SectionProps>
  /** What the search leads to: headings and names of rows, word for word, each with other words that find it. */
  rows: Readonly<Record<string, string>>
}

/** The pages of the settings. A new one is listed here. */
export const CATEGORY_GROUPS: readonly { label: string; categories: readonly Category[] }[] = [
  {
    label: 'App',
    categories: [
      {
        id: 'general',
        label: 'General',
        Icon: Settings,
        Section: GeneralSection,
        rows: {
          Appearance: 'theme light dark colour color',
          'Feedback Email': 'email mail address feedback report issue',
          'Feedback Mode': 'feedback report widget bug',
          'Show Welcome Screen': 'onboarding welcome tutorial getting started',
          'Status Command': 'status queues queue command monitor',
        },
      },
      {
        id: 'keyboard',
        label: 'Keyboard',
        Icon: Keyboard,
        Section: KeyboardSection,
        rows: {
          'Keyboard Shortcuts': 'shortcut shortcuts key keys binding bindings hotkey',
          'Scroll Shortcuts': 'top bottom end terminal chat',
          'Floating Scroll Buttons': 'top bottom arrows terminal',
        },
      },
      {
        id: 'sidebar',
        label: 'Sidebar',
        Icon: PanelLeft,
        Section: SidebarSection,
        rows: {
          'Sidebar Font Size': 'font size text',
          'Show Session Count': 'count number',
          'Show Worktrees': 'worktree git branch',
          'Show Home Workspace': 'home folder directory custom path',
          'Show Playground': 'playground',
          'Show Session Tabs': 'tabs tab row',
          'Open Sessions as Preview Tabs': 'preview italic tab',
          'Show Session Tree': 'tree layout parent child',
          'Header buttons':
            'header toolbar icons related map checklist checklists loop monitor search diff source control git terminal chat hide plugin plugins',
          'Show Session Status': 'status dot working waiting',
          'Mark finished sessions you have not seen': 'status done finished unseen green dot',
          'Status summary': 'status counts waiting error done filter',
          'Summarize collapsed branches': 'status tree folded collapsed branch lead waiting',
        },
      },
    ],
  },
  {
    label: 'Sessions',
    categories: [
      {
        id: 'terminal',
        label: 'Terminal',
        Icon: SquareTerminal,
        Section: TerminalSection,
        rows: {
          'Terminal Configuration': 'font shell scrollback cursor',
          'Default Shell': 'shell zsh bash fish',
          'Show Preview on Hover': 'preview hover lines',
          'File Links in Terminal': 'file link links path click',
          'App Links in Terminal': 'app link links scheme url obsidian',
        },
      },
      {
        id: 'chat',
        label: 'Chat',
        Icon: MessageSquare,
        Section: ChatViewSettings,
        rows: {
          'Chat view': 'chat',
          'Enter sends': 'enter send return key newline',
          'Collapse work': 'collapse fold tools work',
          'Messages from other sessions': 'other session api control autocron dim hide from mine',
          'Keep my last message on top': 'pin last message top',
          'Open files in the app': 'file files preview open',
          'Quick replies': 'quick reply replies chip chips phrase colour color',
          ...(isMac && {
            'Keep dictation log': 'dictation voice microphone mic speech log',
            'Also keep audio': 'dictation audio wav sound',
          }),
        },
      },
      {
        id: 'templates',
        label: 'Templates',
        Icon: Play,
        Section: TemplatesSection,
        rows: { 'Terminal Templates': 'template templates command agent logo' },
      },
      {
        id: 'agents',
        label: 'Agents',
        Icon: Bot,
        Section: AgentsSection,
        rows: {
          'AI Control API':
            'api mcp token port control ai connect claude code enable sidebar folder workspaces',
          'Official Agent Hooks': 'enable official hooks integration claude codex',
          'Usage Alerts': 'enable usage limit alert alerts rate notification',
          'Session Monitoring': 'enable monitoring status badge',
        },
      },
    ],
  },
  {
    label: 'Connections',
    categories: [
      {
        id: 'phone',
        label: 'Phone',
        Icon: Smartphone,
        Section: PhoneSection,
        rows: { Phone: 'phone mobile tailscale pair device qr remote' },
      },
      {
        id: 'remote-hosts',
        label: 'Remote hosts',
        Icon: Server,
        Section: RemoteHostsSection,
        isPreview: true,
        rows: {
          'Remote hosts': 'remote host hosts ssh server machine mac mini linux tmux where connect',
          Hosts: 'add host edit turn off disable delete check tmux claude login',
          'Claude account': 'claude account token setup-token oxsw ostrel login oauth work personal',
        },
      },
      {
        id: 'git',
        label: 'Git (Local)',
        Icon: GitBranch,
        Section: GitSection,
        rows: {
          'Git Worktree Settings': 'worktree branch',
          'Worktree Storage Path': 'worktree folder directory',
          'Worktree Deletion Options': 'delete remove worktree',
        },
      },
      {
        id: 'github',
        label: 'GitHub',
        Icon: GitHubMark,
        Section: GitHubSection,
        rows: { 'GitHub Configuration': 'github gh pull request pr auth' },
      },
      {
        id: 'port-monitoring',
        label: 'Port Monitoring',
        Icon: Monitor,
        Section: PortsSection,
        rows: {
          'Port Monitoring': 'enable background polling port ports lsof localhost server',
          'Port Filter': 'filter',
          'Ignored Items': 'ignore ignored',
          'Ignored Ports': 'ignore hide',
          'Ignored Processes (Folders)': 'ignore hide process',
          'Action Logs': 'log logs kill',
        },
      },
      {
        id: 'loop',
        label: 'Loop',
        Icon: Repeat,
        Section: LoopSection,
        rows: {
          'Loop Detection': 'loop repeat autocron',
          'Count Mode': 'loop count iterations rounds',
          'Debounce (ms)': 'loop pause',
          'Mark as stopped after (seconds idle)': 'loop stop silence',
          'Custom Pattern (regex, optional)': 'loop regular expression line',
        },
      },
      {
        id: 'plugins',
        label: 'Plugins',
        Icon: Puzzle,
        Section: PluginsSection,
        isPreview: true,
        rows: {
          Plugins: 'plugin plugins extension extensions addon add-on panel github install',
          Browse: 'browse find discover marketplace store directory topic github plugins',
        },
      },
    ],
  },
  {
    label: 'Editor',
    categories: [
      {
        id: 'editor',
        label: 'Editor',
        Icon: CodeXml,
        Section: EditorSection,
        rows: { 'Default Editor': 'editor vscode cursor code open ide' },
      },
    ],
  },
]

/**
 * All pages in one list, group after group: App gives places 0 to 2, Sessions 3 to 6, Connections
 * 7 to 13 and Editor 14, so 'terminal' is at 3. The entries are the same objects as in the groups,
 * not copies, and can be compared by identity with them. It is computed once, which is enough
 * because the table never changes while the app runs.
 */
export const CATEGORIES = CATEGORY_GROUPS.flatMap(group => group.categories)

/**
 * Never returns undefined: an unknown or empty id gives the first page, General, so a caller can
 * draw the result without a check. With 'loop' the search stops at place 12; with 'loops' it runs
 * to the end and falls back to place 0. A caller that must know whether the id exists has to
 * compare the id of the result. The assertion holds as long as the table has at least one page,
 * and moving another page to the top changes the fallback.
 */
export const findCategory = (id: string) => CATEGORIES.find(category => category.id === id) ?? CATEGORIES[0]!
