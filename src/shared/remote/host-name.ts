interface SshUri {
  user?: string
  host: string
  port: number
}

const NAME = '[A-Za-z0-9_][A-Za-z0-9_.-]'
const SSH_URI = new RegExp(`^ssh://(?:(${NAME}{0,63})@)?(${NAME}{0,252}):([1-9][0-9]{0,4})$`)
const PLAIN_HOST = /^[A-Za-z0-9_][A-Za-z0-9_.@-]*$/
const MAX_HOST = 255

/** Reads an ssh address that names its port; null for any other text. */
export function parseSshUri(text: string): SshUri | null {
  const [, user, host, port] = SSH_URI.exec(text) ?? []
  if (!host || Number(port) > 65535) return null
  return { ...(user ? { user } : {}), host, port: Number(port) }
}

/** The host alone, for places without room for user and port. */
export function remoteHostLabel(host: string): string {
  return parseSshUri(host)?.host ?? host.slice(host.lastIndexOf('@') + 1)
}

/** Whether ssh takes the text for a host, and never for an option. */
export function isValidRemoteHost(text: string): boolean {
  return text.length <= MAX_HOST && (PLAIN_HOST.test(text) || parseSshUri(text) !== null)
}

/** What ssh is called with for a host as people write it, also "user@host:port"; null when it can't be reached so. */
export function remoteHostDestination(target: unknown): string | null {
  if (typeof target !== 'string') return null
  const text = target.trim()
  if (text.length > MAX_HOST) return null
  const withScheme = text.includes(':') && !text.startsWith('ssh://') ? `ssh://${text}` : text
  return isValidRemoteHost(withScheme) ? withScheme : null
}
