/** What a phone may do: "watch" looks, "drive" also types and changes things. */
export type PhoneRole = 'watch' | 'drive'

/** What the windows show of the phone server. Times are written as ISO 8601. */
export interface PhoneState {
  /** It listens. */
  running: boolean
  port: number | null
  localUrl: string | null
  /** Why it could not start, or a device not be disconnected. */
  error?: string
  tailscale: {
    found: boolean
    /** The login whose devices get in without a code. */
    owner: string | null
    /** Nobody gets in without a code, because other people have accounts on this computer. */
    isShared: boolean
    dnsName: string | null
    /** It is installed and known not to run. */
    stopped: boolean
  }
  /** The address that the phone opens. */
  phoneUrl: string | null
  /** Publishes the server to the person's own devices. */
  serveCommand: string
  serveOffCommand: string
  /** The one that was paired first comes first. */
  devices: PairedPhone[]
  /** The code that waits to be typed on a phone. */
  pairing: PhonePairing | null
  /** How many phones are connected now. */
  connected: number
  connections: PhoneConnection[]
  /** How many phones want alerts. */
  pushDevices: number
  /** Why no alert can go out. */
  pushError?: string
}

export interface PairedPhone {
  id: string
  label: string
  role: PhoneRole
  createdAt: string
  lastSeenAt: string | null
}

export interface PhonePairing {
  code: string
  role: PhoneRole
  expiresAt: string
}

/** A phone that asked for something lately, or has a chat or terminal open. */
export interface PhoneConnection {
  key: string
  label: string
  /** A paired device, or one that is signed in to the owner's Tailscale account. */
  kind: 'device' | 'owner'
  /** "local": it came straight to this computer. */
  route: 'tailscale' | 'local'
  /** The browser and what it runs on, in a person's words. */
  browser: string | null
  role: PhoneRole
  since: string
  lastSeen: string
  /** A chat or a terminal is open. */
  live: boolean
}
