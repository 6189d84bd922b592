import { WEBSITE_URL } from '../website'

/**
 * Where reports of feedback say they come from, whichever page they were written on. Without a website, that is a name which
 * can belong to nobody.
 */
export const FEEDBACK_RELAY_ORIGIN = WEBSITE_URL?.split('/', 3).join('/') ?? 'https://orvane.internal'

/** What a build knows of the service that takes reports; a build without it takes none. */
export interface FeedbackBuild {
  /** Where reports are sent: an address with the project's own key at its end. */
  endpoint: string
  /** Never leaves the main process. */
  token: string
  /** Begins with a point. Requests go to such hosts only. */
  hostSuffix: string
  passwordSalt: string
  /** SHA-256 of the salt, a colon and the password. */
  passwordHash: string
}

/** What a window knows of it. */
export interface FeedbackFacts extends Omit<FeedbackBuild, 'token' | 'hostSuffix'> {
  /** Whoever works on Orvane needs no password. */
  isDevelopment: boolean
}

/** A request that a page has the main process send. */
export interface FeedbackRelayRequest {
  url: string
  method: string
  headers?: Record<string, string>
  body?: string
}

export interface FeedbackRelayResponse {
  /** 0 when there was no answer. */
  status: number
  /** By their names in lower case. */
  headers: Record<string, string>
  body: string
  /** Why there was none, in a word. */
  error?: string
}
