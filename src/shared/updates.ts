/** Progress of an update, sent to every window. */
export type UpdateStatus =
  | { status: 'checking' | 'not-available' | 'installing' }
  | { status: 'available' | 'ready'; version: string }
  | { status: 'downloading'; percent: number }
  | { status: 'error'; message: string }

export type UpdateCheck =
  { success: true; version: string; hasUpdate: boolean } | { success: false; error: string; isDev?: true }
