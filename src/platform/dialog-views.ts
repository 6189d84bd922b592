/** What the layer's own small pages show, and what they answer. Shared by both ends. */

export interface MessageView {
  kind: 'message'
  type: 'none' | 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail: string
  buttons: string[]
  /** What the box is about. Enter presses it, except where something would be lost. */
  mainId: number
  cancelId: number
  losesSomething: boolean
  /** Pictures as data URLs. The logo is for a window of the dialog's own. */
  icon?: string
  logo?: string
}

export interface FolderView {
  kind: 'folder'
  title: string
  buttonLabel: string
  /** The folder that is open, and the names of the folders in it. */
  folder: string
  folders: string[]
  /** Why the last step did not work: what was wrong with the path, or with the name of a new folder. */
  problem?: { with: 'path' | 'name'; text: string }
}

export interface MenuView {
  kind: 'menu'
  sections: { label: string; items: MenuViewItem[] }[]
}

export interface MenuViewItem {
  /** Null draws a line. */
  id: string | null
  label: string
  shortcut: string
  enabled: boolean
}

export type DialogView = MessageView | FolderView | MenuView

/** What a person did in a view. */
export type DialogAction =
  | { do: 'press'; button: number }
  | { do: 'cancel' }
  | { do: 'choose'; path: string }
  | { do: 'visit'; path: string }
  | { do: 'create'; name: string }
  | { do: 'click'; item: string }
