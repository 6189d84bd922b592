export const INBOX_KINDS = ['login', 'review', 'question', 'other'] as const
export type InboxKind = (typeof INBOX_KINDS)[number]

/** A request that a session raises for the person. Times are in milliseconds. */
export interface InboxRequest {
  id: string
  sessionId: string
  kind: InboxKind
  text: string
  url?: string
  /** When it was last raised. */
  at: number
  createdAt: number
  /** Missing while unread. */
  readAt?: number
  client: string
}
