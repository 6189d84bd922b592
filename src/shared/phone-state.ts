/** What the windows show of the phone server. */
export interface PhoneState {
  /** It listens. */
  running: boolean
  /** How many phones are connected now. */
  connected: number
  tailscale: {
    /** It is installed and known not to run. */
    stopped: boolean
  }
}
