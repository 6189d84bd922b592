/** A key that the main process takes before the page sees it. */
export interface TakenKey {
  /** As the event's `key`, in lower case, or as its `code`. */
  keys: readonly string[]
  /** With Command on macOS, Control elsewhere. */
  primary?: true
  /** Taken only without Shift. */
  withoutShift?: true
  /** Only while a frame of this scheme has the keyboard. */
  inFrameOf?: string
}

/** One key event as the main process hears of it. */
export interface KeyInput {
  type: 'keyDown' | 'keyUp'
  key: string
  code: string
  control: boolean
  meta: boolean
  shift: boolean
  alt: boolean
  isAutoRepeat: boolean
}

/** What the guard in every frame tells the main process. */
export type GuardMessage =
  | ['key', KeyInput]
  /** The page let a key pass that the menu may have a use for, such as "CmdOrCtrl+W". */
  | ['unused-key', accelerator: string]
  /** The person pressed something in a frame. */
  | ['press']
  /** The person uses the frame by key, pointer or wheel. Told every few seconds at most. */
  | ['used']
  /** The page asked the browser for more than that can follow, or made more frames inside itself. */
  | ['flood']
  | ['focus', hasKeyboard: boolean]
  /** Only of the window's own page. */
  | ['visible', visible: boolean]
  /** The window has another place or size; only its own page tells. */
  | ['moved']
