import type { IncomingHttpHeaders } from 'node:http'
import { BlockList, isIPv4, isIPv6 } from 'node:net'

const TAILNET_V4 = new BlockList()
TAILNET_V4.addSubnet('100.64.0.0', 10, 'ipv4')
const TAILNET_V6 = new BlockList()
TAILNET_V6.addSubnet('fd7a:115c:a1e0::', 48, 'ipv6')

const HOST = /^(\[[0-9a-f:.]+\]|[a-z0-9.-]+)(?::\d{1,5})?$/i
const LOOPBACK_NAME = /^(?:localhost|127(?:\.\d{1,3}){3}|\[::1\])$/
/** The domain below which Tailscale names computers. */
const MAGIC_DNS = '.ts.net'

export function isLoopbackAddress(address: string | undefined): boolean {
  return address === '::1' || /^(?:::ffff:)?127\./i.test(address ?? '')
}

/** Whether the text is one address of a private network of Tailscale's. */
export function isTailnetAddress(text: string | null): boolean {
  const address = text?.trim() ?? ''
  if (isIPv4(address)) return TAILNET_V4.check(address, 'ipv4')
  return isIPv6(address) && !address.includes('%') && TAILNET_V6.check(address, 'ipv6')
}

/** Whether a header names one of these, which are in lower case. */
export const isAmong = (text: string | null, addresses: readonly string[]): boolean =>
  addresses.includes(text?.trim().toLowerCase() ?? '')

/** A host header's name in lower case, without its port; null when it is none. */
function hostName(host: string | undefined): string | null {
  const name = HOST.exec(host ?? '')?.[1]
  return name ? name.toLowerCase().replace(/\.$/, '') : null
}

/** Any other name was made to lead here by somebody else. */
export function hostAllowed(host: string | undefined): boolean {
  const name = hostName(host)
  if (!name) return false
  return (
    LOOPBACK_NAME.test(name) || name.endsWith(MAGIC_DNS) || isTailnetAddress(name.replace(/^\[|\]$/g, ''))
  )
}

/** Whether a request comes from a page of this server, or from no page at all. */
export function sameOrigin(headers: IncomingHttpHeaders): boolean {
  const { origin, host, 'x-forwarded-proto': scheme } = headers
  if (origin === undefined) return true
  if (!URL.canParse(origin)) return false
  const page = new URL(origin)
  // Without encryption, another program may serve pages under the same name.
  return page.host === host?.toLowerCase() && !(scheme === 'https' && page.protocol === 'http:')
}
