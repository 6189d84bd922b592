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

export interface FoundFile {
  path: string
  /** From the folder that was searched. */
  relativePath: string
  name: string
}

/** From one character of a text up to before another. */
export interface TextRange {
  start: number
  end: number
}

/** A line in which something was found. */
export interface ContentMatch {
  path: string
  relativePath: string
  /** From 1. */
  line: number
  /** Of the first match, from 0. */
  column: number
  /** Of a long line, what stands around the first match. */
  text: string
  /** Places in the text. */
  matches: TextRange[]
}

/** "isCutShort": not all folders answered in time. */
export type FileSearchAnswer =
  { success: true; files: FoundFile[]; isCutShort: boolean } | { success: false; error: string; files: [] }

export type ContentSearchAnswer =
  | { success: true; results: ContentMatch[]; method: string; isCutShort: boolean }
  | { success: false; error: string; results: [] }
