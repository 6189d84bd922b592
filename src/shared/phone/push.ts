/** What an alert carries. */
export interface PhonePushPayload {
  title: string
  body: string
  /** The path of the phone's page that it opens. */
  url: string
  /** A later alert with the same one takes its place. */
  tag: string
}

/** What became of a test alert. */
export type PushTestResult =
  { status: 'sent'; devices: number } | { status: 'none' | 'failed'; message: string }
