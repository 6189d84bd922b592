/** What the person chose about chats: `chat` in the settings. A missing value means the default named here. */
export interface ChatPreferences {
  /** On unless false: Enter sends, Shift+Enter starts a line. */
  enterSends?: boolean
  /** Off unless true: Return sends on a touch screen. Only a phone page sets it. */
  returnSendsOnTouch?: boolean
  /** On unless false: a work block starts folded. */
  foldWork?: boolean
  /** "dim" unless "hide": messages that came from other sessions, with their answers. */
  otherSessionMessages?: 'dim' | 'hide'
  /** Off unless true: the person's last message stays in sight. */
  pinLastMessage?: boolean
  /** On unless false: a file's path opens in Orvane's own preview. */
  openFilesInApp?: boolean
  /** Off unless true. */
  showQuickReplies?: boolean
  /** `DEFAULT_QUICK_REPLIES` when missing; an empty list stays empty. */
  quickReplies?: string[]
  quickReplyColors?: Record<string, string>
  /** Off unless true: keeps what dictation heard beside what was sent. */
  dictationLog?: boolean
  /** Off unless true; counts only while the log is on. */
  dictationLogAudio?: boolean
}

export const DEFAULT_QUICK_REPLIES: readonly string[] = ['continue', 'yes', 'no', 'retry']

export const QUICK_REPLY_COLORS = ['blue', 'green', 'amber', 'red', 'purple', 'pink', 'teal'] as const

export type QuickReplyColor = (typeof QUICK_REPLY_COLORS)[number]

export function quickReplyColorOf(
  colors: Readonly<Record<string, string>> | undefined,
  reply: string,
): QuickReplyColor | undefined {
  if (!colors || !Object.hasOwn(colors, reply)) return undefined
  return QUICK_REPLY_COLORS.find(color => color === colors[reply])
}
