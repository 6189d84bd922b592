/** A request that a session raises for the person. Times are in milliseconds. */
export interface InboxRequest {
  id: string
  sessionId: string
  kind: 'login' | 'review' | 'question' | 'other'
  text: string
  url?: string
  /** When it was last raised. */
  at: number
  createdAt: number
  /** Missing while unread. */
  readAt?: number
  client: string
}
