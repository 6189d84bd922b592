interface SshUri {
  user?: string
  host: string
  port: number
}

const NAME = '[A-Za-z0-9_][A-Za-z0-9_.-]'
const SSH_URI = new RegExp(`^ssh://(?:(${NAME}{0,63})@)?(${NAME}{0,252}):([1-9][0-9]{0,4})$`)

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
