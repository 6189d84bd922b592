import { WEBSITE_URL } from '../website'

/**
 * The one settings object, stored whole. Each sub-object belongs to a feature, which merges what is stored
 * over its default; fields that no code of ours reads yet are kept as they are.
 */
export interface AppSettings {
  theme: string
  fontSize: number
  fontFamily: string
  defaultShell: string
  defaultEditor: string
  customEditorPath?: string
  portFilter: { enabled: boolean; minPort: number; maxPort: number }
  ignoredPorts: number[]
  ignoredProcesses: string[]
  portActionLogs: unknown[]
  hooks: ScreenHintSettings
  agentHooks: HookIntegrationSettings
  usageAlerts: UsageAlertSettings
  showHomeWorkspace?: boolean
  homeWorkspacePath?: string
  worktreePath?: string
  showSessionStatus?: boolean
  portMonitorEnabled?: boolean
  statusCommand?: string
  statusActionCommand?: string
  /** Address of the release feed that an installed Orvane updates itself from. */
  updateFeed?: string

  showWorktrees?: boolean
  showPlayground?: boolean
  showSessionTree?: boolean
  showSessionCount?: boolean
  showSessionTabs?: boolean
  previewSessionTabs?: boolean
  showSourceControl?: boolean
  showAiBadge?: boolean
  hiddenHeaderButtons?: string[]
  hasCompletedOnboarding?: boolean
  markUnseenDone?: boolean
  statusSummary?: boolean
  summarizeCollapsedBranches?: boolean
  terminalFontFamily?: string
  terminalFileLinks?: boolean
  terminalLinkSchemes?: string[]
  terminalPreview?: { enabled?: boolean; lineCount?: number }
  feedbackEmail?: string
  github?: Record<string, unknown>

  controlApi?: Partial<ControlApiSettings>
  phone?: Partial<PhoneSettings>
  loopDetection?: LoopDetectionConfig
  chat?: Record<string, unknown>
  keyboard?: KeyboardSettings
  notifications?: { enabled?: boolean }
}

export interface KeyboardSettings {
  /** Keys that scroll a terminal to its top or bottom; on when missing. */
  scrollShortcuts?: boolean
  /** Two buttons over each terminal that do the same; on when missing. */
  showScrollButtons?: boolean
  /** By the name of the action. Once the person has changed one, all are here. */
  shortcuts?: Readonly<Record<string, ShortcutBinding>>
}

/** A chord and how it is written. Without a code the action has none. */
export interface ShortcutBinding {
  /** The key as it is shown. */
  key: string
  /** In the order in which they are shown. */
  modifiers: readonly ShortcutModifier[]
  /** The key that is matched, without Shift. */
  code: string
}

/** "mod" is Command on macOS and Control elsewhere. */
export type ShortcutModifier = 'mod' | 'shift' | 'alt'

/** Status hints read from an agent's screen. */
export interface ScreenHintSettings {
  enabled: boolean
  claudeCode: {
    enabled: boolean
    detectRunning: boolean
    detectReady: boolean
    detectError: boolean
    showInSidebar: boolean
    autoDismissSeconds: number
  }
}

export interface HookIntegrationSettings {
  enabled: boolean
  claudeHooks: boolean
  claudeStatusLine: boolean
  codexNotify: boolean
}

export interface UsageAlertSettings {
  enabled: boolean
  /** 0 or less never alerts. */
  claudeThresholdPercent: number
  codexThresholdPercent: number
}

export interface LoopDetectionConfig {
  /** A round is counted when its work ends, or when it begins. */
  countMode: 'settle' | 'start'
  /** What happens sooner after a round belongs to it. */
  debounceMs: number
  /** Without output for so long, a loop has stopped. */
  stoppedIdleMs?: number
  /** Lines that match this regular expression count as rounds, and nothing else does. */
  customPattern?: string
}

export interface ControlApiSettings {
  enabled: boolean
  port: number
  /** Takes a workspace that an agent registers without naming a folder; empty for the top level. */
  aiFolderName: string
}

export interface PhoneSettings {
  enabled: boolean
  port: number
  /** Whom the phones' push services write to when alerts make trouble: a web or mail address. */
  pushContact: string
  /** The web hosts, with all below them, whose pages phones open from the dock. */
  dockLinkHosts: string[]
}

export const DEFAULT_LOOP_DETECTION = {
  countMode: 'settle',
  debounceMs: 3000,
  stoppedIdleMs: 120_000,
} satisfies LoopDetectionConfig

export const DEFAULT_USAGE_ALERTS: UsageAlertSettings = {
  enabled: true,
  claudeThresholdPercent: 80,
  codexThresholdPercent: 80,
}

export const DEFAULT_HOOK_INTEGRATION: HookIntegrationSettings = {
  enabled: false,
  claudeHooks: true,
  claudeStatusLine: true,
  codexNotify: true,
}

export const DEFAULT_CONTROL_API: ControlApiSettings = {
  enabled: false,
  port: 47821,
  aiFolderName: 'AI Work',
}

export const DEFAULT_PHONE: PhoneSettings = {
  enabled: false,
  port: 47830,
  // Push services refuse whoever names none, and take an address that is nobody's.
  pushContact: WEBSITE_URL ?? 'mailto:nobody@example.com',
  dockLinkHosts: ['claude.ai', 'claude.com'],
}

/** What the store is created with. */
export const DEFAULT_SETTINGS: AppSettings = {
  theme: 'dark',
  fontSize: 14,
  fontFamily: 'Monaco, Courier New, monospace',
  defaultShell: 'zsh',
  defaultEditor: 'vscode',
  portFilter: { enabled: true, minPort: 3000, maxPort: 9000 },
  ignoredPorts: [],
  ignoredProcesses: [],
  portActionLogs: [],
  hooks: {
    enabled: true,
    claudeCode: {
      enabled: true,
      detectRunning: true,
      detectReady: true,
      detectError: false,
      showInSidebar: true,
      autoDismissSeconds: 5,
    },
  },
  agentHooks: { ...DEFAULT_HOOK_INTEGRATION },
  usageAlerts: { ...DEFAULT_USAGE_ALERTS },
}
