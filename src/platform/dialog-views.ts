/** What the layer's own small pages show, and what they answer. Shared by both ends. */

export interface MessageView {
  kind: 'message'
  type: 'none' | 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail: string
  buttons: string[]
  defaultId: number
  cancelId: number
  /** A picture as a data URL. */
  icon?: string
}

export interface FolderView {
  kind: 'folder'
  title: string
  buttonLabel: string
  canCreate: boolean
  /** The folder that is open, and the folders in it. */
  folder: string
  folders: string[]
  /** Why the last step did not work. */
  problem?: string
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
