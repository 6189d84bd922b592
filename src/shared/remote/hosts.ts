import type { TmuxReference } from '../records/workspaces'
import { remoteHostDestination } from './host-name'

/** A machine that sessions can run on. */
export interface RemoteHost {
  id: string
  name: string
  /** As typed: an ssh alias, a user and host, or an ssh address. */
  target: string
  /** Offered for new sessions. */
  enabled: boolean
  /** Where new sessions start; the home folder by default. */
  defaultCwd?: string
  /** The Claude account of new sessions; the host's own login by default. */
  claudeAccount?: ClaudeAccountChoice
  createdAt: number
  updatedAt?: number
  /** Left out for hosts that were added in the window. */
  addedBy?: 'api'
}

export type ClaudeAccountChoice = { mode: 'oxsw' } | { mode: 'fixed'; name: string }

/** What a host is added or changed with. What is left out stays as it is. */
export interface RemoteHostInput {
  name?: string
  target?: string
  defaultCwd?: string | null
  enabled?: boolean
  claudeAccount?: ClaudeAccountChoice | { mode: 'none' } | null
}

/** Where the person wants a new session. */
export interface RemoteSessionRequest {
  hostId: string
  cwd?: string
  /** One that runs there already. */
  tmux?: TmuxReference
}

export const MAX_REMOTE_HOSTS = 50
export const MAX_REMOTE_HOST_NAME = 64
const MAX_CWD = 1024

export const REMOTE_HOST_ERROR_TEXT = {
  bad_name: 'Give the host a name (one line, up to 64 characters).',
  name_taken: 'Another host already has this name.',
  bad_target:
    'Use an ssh alias, user@host, host:port or user@host:port — letters, digits, . _ - only, not starting with -.',
  bad_cwd: 'The folder must be one line.',
  bad_account: 'An account name is letters, digits, _ and - only — the part after token- in the file name.',
  too_many: `The list keeps at most ${MAX_REMOTE_HOSTS} hosts.`,
  not_found: 'That host is no longer in the list.',
}

export type RemoteHostError = keyof typeof REMOTE_HOST_ERROR_TEXT

export type RemoteHostChange = { ok: true; host: RemoteHost } | { ok: false; error: RemoteHostError }

/** As a page hears of it. */
export type RemoteHostAnswer =
  { ok: true; host: RemoteHost } | { ok: false; error: RemoteHostError; message: string }

export const isOneLine = (text: string): boolean => !/[\0\r\n]/.test(text)

export const isValidRemoteCwd = (text: string): boolean => text.length <= MAX_CWD && isOneLine(text)

export const isValidClaudeAccountName = (text: unknown): text is string =>
  typeof text === 'string' && /^[A-Za-z0-9_-]{1,64}$/.test(text)

/** The hosts that a new session can be opened on, with what ssh is called with. */
export function offeredHosts(hosts: readonly RemoteHost[]): (RemoteHost & { destination: string })[] {
  return hosts.flatMap(host => {
    const destination = host.enabled ? remoteHostDestination(host.target) : null
    return destination === null ? [] : [{ ...host, destination }]
  })
}

/** What a host has to offer, as a look over ssh found it. */
export interface RemoteHostCheck {
  connected: boolean
  tookMs: number
  /** Why it isn't connected. */
  error?: string
  /** The programs' own words for their versions; null without them. */
  tmux?: string | null
  claude?: string | null
  codex?: string | null
  claudeLogin?: 'logged-in' | 'logged-out' | 'unknown'
  claudeAuthMethod?: string
  /** The setup tokens that lie there; null when Claude Code doesn't say whether one logs in. */
  claudeTokens?: { name: string; loggedIn: boolean | null }[]
}
