/*
 * Collects host names from the text of an ssh configuration and picks those that no saved host has
 * as its target or destination.
 */
import { isValidRemoteHost, remoteHostDestination } from '../../../shared/remote/host-name'
import type { RemoteHost } from '../../../shared/remote/hosts'

/** The plain names that an ssh configuration declares, without patterns. */
export function sshConfigHosts(config: string): string[] {
  const names = config.split(/\r?\n/).flatMap(line => {
    // Comments go first: "Host a b* # old" gives "a" and "b*", and the filter below leaves "a".
    const [, list = ''] = /^\s*host\s+(.*)$/i.exec(line.replace(/(^|\s)#.*$/, '')) ?? []
    return list.split(/\s+/)
  })
  return [...new Set(names.filter(name => !/[*?!]/.test(name) && isValidRemoteHost(name)))]
}

export function importableAliases(aliases: readonly string[], hosts: readonly RemoteHost[]): string[] {
  const known = new Set(hosts.flatMap(({ target }) => [target, remoteHostDestination(target)]))
  return aliases.filter(alias => !known.has(alias))
}
