/*
 * Turns control API requests about remote hosts into calls on a RemoteHosts store and shapes the
 * answers. Listing and checking work on any saved host, while updating and removing first need a
 * store and then a host whose addedBy is 'api'. Bodies are narrowed to known keys before they
 * reach the store, and the store's coded failures leave here as Refusals. Hosts are answered
 * through one shared description, which gives missing optional fields an explicit value.
 */
import {
  REMOTE_HOST_ERROR_TEXT,
  type RemoteHost,
  type RemoteHostChange,
  type RemoteHostCheck,
} from '../../../shared/remote/hosts'
import { isRecord } from '../../disk/json-record'
import { Refusal } from '../../refusal'
import { Conflict } from '../conflict'

/** What can be asked of the saved hosts. */
export interface RemoteHosts {
  list(): RemoteHost[]
  /** By id, name or target. */
  find(reference: string): RemoteHost | undefined
  /** What ssh is called with; null for a target that it can't reach. */
  destination(target: string): string | null
  add(input: Record<string, unknown>, now: number, addedBy: 'api'): RemoteHostChange
  update(id: string, input: Record<string, unknown>, now: number): RemoteHostChange
  remove(id: string): boolean
  /** Looks what a host has, over ssh. */
  check(destination: string): Promise<RemoteHostCheck>
}

/**
 * Anything else in a body is dropped without an error, so a caller cannot set id, createdAt or
 * addedBy this way.
 */
const INPUT_KEYS = ['name', 'target', 'defaultCwd', 'enabled', 'claudeAccount']

interface ApiRemoteHost {
  id: string
  name: string
  target: string
  destination: string | null
  defaultCwd: string | null
  enabled: boolean
  claudeAccount: { mode: 'none' } | NonNullable<RemoteHost['claudeAccount']>
  addedBy: 'api' | 'user'
}

/** The machines that sessions can run on. Agents may change those that an agent added. */
export class HostEdits {
  /** Without hosts, there are none to list and none can be added. */
  constructor(private readonly hosts: RemoteHosts | undefined) {}

  readonly listRemoteHosts = (): { hosts: ApiRemoteHost[] } => ({
    hosts: (this.hosts?.list() ?? []).map(host => this.describe(host)),
  })

  readonly addRemoteHost = (body: unknown): { host: ApiRemoteHost } => {
    const hosts = this.editable()
    return this.changed(hosts.add(readInput(body), Date.now(), 'api'))
  }

  readonly updateRemoteHost = (reference: string, body: unknown): { host: ApiRemoteHost } => {
    // Asked before the host is looked up, so that a missing store is answered with 'unavailable'
    // and not with 'unknown_host'.
    const hosts = this.editable()
    const { id } = this.requireApiHost(reference)
    return this.changed(hosts.update(id, readInput(body), Date.now()))
  }

  /** Sessions there keep running. */
  readonly removeRemoteHost = (reference: string): { removed: boolean; host: ApiRemoteHost } => {
    const hosts = this.editable()
    const host = this.requireApiHost(reference)
    // The record found above is still at hand after the removal, and describing it needs its
    // target, not its presence in the store.
    return { removed: hosts.remove(host.id), host: this.describe(host) }
  }

  readonly checkRemoteHost = async (reference: string) => {
    const host = this.requireHost(reference)
    // The assertion holds because requireHost throws when there is no store: without one, nothing
    // is found.
    const destination = this.hosts!.destination(host.target)
    // Stops here, so that check is called with a real destination and never with null.
    if (destination === null) {
      const message = 'The host entry does not hold a valid ssh destination.'
      throw new Conflict('bad_remote', message)
    }
    return { host: this.describe(host), check: await this.hosts!.check(destination) }
  }

  private editable(): RemoteHosts {
    if (this.hosts) return this.hosts
    throw new Refusal('unavailable', 'Editing hosts is not available in this build.')
  }

  private requireHost(reference: string): RemoteHost {
    const host = this.hosts?.find(reference)
    if (host) return host
    throw new Refusal('unknown_host', `No host "${reference}" in Settings › Remote hosts.`)
  }

  /**
   * A host without addedBy counts as the user's, so it is refused here too.
   */
  private requireApiHost(reference: string): RemoteHost {
    const host = this.requireHost(reference)
    if (host.addedBy === 'api') return host
    const message = `"${host.name}" was added in Settings — only the user edits or deletes it there.`
    throw new Refusal('added_by_user', message)
  }

  private changed(change: RemoteHostChange): { host: ApiRemoteHost } {
    if (change.ok) return { host: this.describe(change.host) }
    // The store's 'not_found' gets the code that requireHost uses for a missing host; other codes
    // pass unchanged. The text is looked up by the store's own code in both cases.
    const { error } = change
    throw new Refusal(error === 'not_found' ? 'unknown_host' : error, REMOTE_HOST_ERROR_TEXT[error])
  }

  private describe({ id, name, target, defaultCwd, enabled, claudeAccount, addedBy }: RemoteHost) {
    // Needs a store, which each caller has by then, since it holds a host that came from one.
    return {
      id,
      name,
      target,
      destination: this.hosts!.destination(target),
      defaultCwd: defaultCwd ?? null,
      enabled,
      claudeAccount: claudeAccount ?? { mode: 'none' as const },
      addedBy: addedBy ?? ('user' as const),
    }
  }
}

/** Only what describes a host; its values are checked where it is kept. */
function readInput(body: unknown): Record<string, unknown> {
  if (!isRecord(body)) {
    const message = 'Send a JSON object: { name, target, defaultCwd?, enabled?, claudeAccount? }.'
    throw new Refusal('bad_request', message)
  }
  // For example, { name: 'New', id: 'x' } becomes { name: 'New' }. Keys that were not sent stay
  // absent, so an update can tell them from ones sent as null.
  return Object.fromEntries(Object.entries(body).filter(([key]) => INPUT_KEYS.includes(key)))
}
