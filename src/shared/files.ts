/** What a page asks the person in a box outside the page. */
export interface MessageBoxRequest {
  type?: 'info' | 'question' | 'warning' | 'error'
  title?: string
  message: string
  detail?: string
  buttons?: string[]
  /** The button that Enter presses. */
  defaultId?: number
  /** The button that Esc presses. */
  cancelId?: number
  /** A picture's path. */
  icon?: string
}

export type FileContent =
  { success: true; content: string; size: number } | { success: false; error: string; size?: number }

export type ImageContent =
  | { success: true; data: string; mimeType: string; size: number }
  | { success: false; error: string; size?: number }

/** Whether a program that the person named in the settings can be used. */
export type ProgramCheck = { valid: true; resolvedPath: string } | { valid: false; error: string }
