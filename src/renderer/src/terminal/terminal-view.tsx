import type { ScreenHintSettings } from '../../../shared/records/settings'

/** What a session's status poll can find on the screen of a hidden terminal. */
export type ObservedStatus = 'running' | 'ready' | 'idle'

export interface TerminalKeyboardSettings {
  /** Command with the up or down arrow scrolls to the top or the bottom; on when missing. */
  scrollShortcuts?: boolean
  /** Two buttons over the terminal that do the same; on when missing. */
  showScrollButtons?: boolean
}

export interface TerminalViewProps {
  /** The session's id, which is also its terminal's. */
  id: string
  /** Where the shell starts, and what relative paths in the output start from. */
  cwd: string
  visible?: boolean
  /** Asked each time the view is shown; false leaves the keyboard where it is. */
  shouldFocusOnShow?: () => boolean
  onSessionStatusChange?: (id: string, status: ObservedStatus, isClaudeCode: boolean) => void
  /** The person clicked into the terminal or put the keyboard there. */
  onFocus?: (id: string) => void
  fontSize?: number
  /** Empty for the default font. */
  fontFamily?: string | null
  /** Typed once into a terminal that this view started. */
  initialCommand?: string | null
  /** Only whether it is there counts: the command that resumes the conversation is asked for when it is due. */
  resumeCommand?: string | null
  /** The session runs on another machine. */
  remote?: boolean
  workspaceId?: string
  shell?: string
  keyboardSettings?: TerminalKeyboardSettings
  hooksSettings?: ScreenHintSettings
  /** Paths in the output open in the editor; on when missing. */
  fileLinksEnabled?: boolean
  /** Fits the view to its box but leaves the program's size to another view. */
  disablePtyResize?: boolean
  /** Given the text of a session link; without it, such links are not looked for in the output. */
  onSessionLink?: (link: string) => void
  /** More schemes that links in the output may have. */
  linkSchemes?: readonly string[]
}

/** A session's terminal. It fills the box that it stands in; the shell outlives it. */
export function TerminalView(_props: TerminalViewProps) {
  return null
}
