/** The documents and links that the dock beside a browser holds. */
export interface PhoneDockList {
  /** "chrome_off": the browser that it lives in is closed. */
  status: 'live' | 'chrome_off' | 'outdated' | 'error'
  /** When the lists were read, in milliseconds since the epoch; null when they never were. */
  asOf: number | null
  open: PhoneDockItem[]
  closed: PhoneDockItem[]
}

export interface PhoneDockItem {
  key: string
  title: string
  sub: string
  at: number
  pinned: boolean
  /** The file is gone. */
  missing: boolean
  kind: 'file' | 'link'
  /** Only of links that a phone may open. */
  url?: string
  session: { id: string; name: string } | null
  sessionGone?: true
}
