/*
 * Keeps all hosts as one list under the key 'remoteHosts'. There is no cached copy: each lookup
 * and each change begins by reading the stored value again. Reading is lenient and leaves out
 * entries that can't be used, so the next change writes the list back without them. Input for add
 * and update is checked strictly instead, and the first rule that it breaks comes back as an error
 * code with nothing stored. Changes end in write, which replaces the whole list.
 */
import { randomUUID } from 'node:crypto'
import { remoteHostDestination } from '../../../shared/remote/host-name'
import {
  type ClaudeAccountChoice,
  isOneLine,
  isValidClaudeAccountName,
  isValidRemoteCwd,
  MAX_REMOTE_HOST_NAME,
  MAX_REMOTE_HOSTS,
  type RemoteHost,
  type RemoteHostChange,
  type RemoteHostError,
} from '../../../shared/remote/hosts'
import { trimName } from '../../../shared/text/clean-line'
import { asRecord, isRecord, type JsonRecord } from '../../disk/json-record'
import type { RecordStore } from '../../records/store'

/**
 * What input may decide. The id, the times and addedBy are set by the store itself.
 */
type Fields = Pick<RemoteHost, 'name' | 'target' | 'enabled' | 'defaultCwd' | 'claudeAccount'>
type Checked = { ok: true; fields: Fields } | { ok: false; error: RemoteHostError }

/** The machines that sessions can run on. Each change is stored at once and told to everybody. */
export class RemoteHostStore {
  constructor(
    private readonly store: Pick<RecordStore, 'get' | 'set'>,
    private readonly onChange: (hosts: RemoteHost[]) => void,
  ) {}

  list(): RemoteHost[] {
    return readRemoteHosts(this.store.get('remoteHosts'))
  }

  /** By id, by name, or by what ssh is called with. */
  find(reference: string): RemoteHost | undefined {
    const hosts = this.list()
    const wanted = reference.trim()
    if (wanted === '') return undefined
    // Each pass covers the whole list before the next begins, so an id wins over a name and a name
    // over a target, whatever the order of the hosts. Only names ignore case.
    return (
      hosts.find(({ id }) => id === wanted) ??
      hosts.find(({ name }) => name.toLowerCase() === wanted.toLowerCase()) ??
      hosts.find(({ target }) => target === wanted || remoteHostDestination(target) === wanted)
    )
  }

  add(input: unknown, now = Date.now(), addedBy?: 'api'): RemoteHostChange {
    const hosts = this.list()
    if (hosts.length >= MAX_REMOTE_HOSTS) return { ok: false, error: 'too_many' }
    const checked = checkInput(asRecord(input), hosts)
    if (!checked.ok) return checked
    const host = { id: randomUUID(), ...checked.fields, createdAt: now, ...(addedBy && { addedBy }) }
    this.write([...hosts, host])
    return { ok: true, host }
  }

  /** What the input leaves out stays as it is. */
  update(id: string, input: unknown, now = Date.now()): RemoteHostChange {
    const hosts = this.list()
    const current = hosts.find(host => host.id === id)
    if (!current) return { ok: false, error: 'not_found' }
    const others = hosts.filter(host => host !== current)
    // The current host lies under the input, so values that were left out are checked again too. A
    // key that is present with null does count: defaultCwd null clears the folder, while enabled
    // null falls back to the current state. Leaving this host out of the others lets it keep its
    // own name.
    const checked = checkInput({ ...current, ...asRecord(input) }, others, current.enabled)
    if (!checked.ok) return checked
    const { createdAt, addedBy } = current
    // Built from the checked fields and not from the input, so input can't replace the id,
    // createdAt or addedBy.
    const host = { id, ...checked.fields, createdAt, updatedAt: now, ...(addedBy && { addedBy }) }
    this.write(hosts.map(one => (one === current ? host : one)))
    return { ok: true, host }
  }

  remove(id: string): boolean {
    const hosts = this.list()
    const rest = hosts.filter(host => host.id !== id)
    // An equal length means that no host had this id; then nothing is stored and nobody is told.
    if (rest.length === hosts.length) return false
    this.write(rest)
    return true
  }

  private write(hosts: RemoteHost[]): void {
    // Stored before anyone is told, so a set that throws announces nothing.
    this.store.set('remoteHosts', hosts)
    this.onChange(hosts)
  }
}

function checkInput(input: JsonRecord, others: readonly RemoteHost[], isOn = true): Checked {
  const { target, enabled } = input
  const given = typeof input['name'] === 'string' ? input['name'] : ''
  // Runs of white space become one blank, so "a  b" is kept as "a b". That would also hide a line
  // break, which is why isOneLine looks at the text as it was given.
  const name = trimName(given.replace(/\s+/g, ' '))
  if (name === '' || name.length > MAX_REMOTE_HOST_NAME || !isOneLine(given)) return refused('bad_name')
  if (others.some(other => other.name.toLowerCase() === name.toLowerCase())) return refused('name_taken')
  // The cast of target to a string further down relies on this check.
  if (remoteHostDestination(target) === null) return refused('bad_target')
  const folder = input['defaultCwd'] ?? ''
  if (typeof folder !== 'string' || !isValidRemoteCwd(folder)) return refused('bad_cwd')
  const claudeAccount = readAccountChoice(input['claudeAccount'])
  if (claudeAccount === null) return refused('bad_account')

  // A blank folder and "~" are both stored as no folder: " ~ " trims to "~", and the key is left
  // out.
  const defaultCwd = folder.trim()
  return {
    ok: true,
    fields: {
      name,
      target: (target as string).trim(),
      enabled: typeof enabled === 'boolean' ? enabled : isOn,
      ...(defaultCwd !== '' && defaultCwd !== '~' && { defaultCwd }),
      ...(claudeAccount && { claudeAccount }),
    },
  }
}

const refused = (error: RemoteHostError): Checked => ({ ok: false, error })

/** Undefined for the host's own login, null for what is no choice. */
function readAccountChoice(value: unknown): ClaudeAccountChoice | undefined | null {
  // The two empty results differ for the callers: checkInput refuses null, while readRemoteHost
  // treats both alike and keeps the host without a choice.
  if (value == null) return undefined
  const { mode, name } = asRecord(value)
  if (mode === 'none') return undefined
  if (mode === 'oxsw') return { mode }
  return mode === 'fixed' && isValidClaudeAccountName(name) ? { mode, name } : null
}

/** The hosts of a stored list that can be used. */
function readRemoteHosts(value: unknown): RemoteHost[] {
  // Keyed by id, so the first of two entries with the same id stays. Only usable hosts count
  // towards the limit.
  const hosts = new Map<string, RemoteHost>()
  for (const entry of Array.isArray(value) ? value : []) {
    if (hosts.size === MAX_REMOTE_HOSTS) break
    const host = isRecord(entry) ? readRemoteHost(entry) : null
    if (host && !hosts.has(host.id)) hosts.set(host.id, host)
  }
  return [...hosts.values()]
}

/**
 * A bad id, name or target costs the whole entry. The other fields fall back: enabled is on unless
 * it is exactly false, createdAt becomes 0, and the rest are left out.
 */
function readRemoteHost(entry: JsonRecord): RemoteHost | null {
  const { id, name, target, enabled, defaultCwd, createdAt, updatedAt, addedBy } = entry
  if (typeof id !== 'string' || !/^[A-Za-z0-9-]{1,64}$/.test(id)) return null
  if (typeof name !== 'string' || name.trim() === '') return null
  if (typeof target !== 'string' || remoteHostDestination(target) === null) return null
  const claudeAccount = readAccountChoice(entry['claudeAccount'])
  return {
    id,
    name,
    target,
    enabled: enabled !== false,
    ...(typeof defaultCwd === 'string' && defaultCwd && isValidRemoteCwd(defaultCwd) && { defaultCwd }),
    ...(claudeAccount && { claudeAccount }),
    createdAt: typeof createdAt === 'number' ? createdAt : 0,
    ...(typeof updatedAt === 'number' && { updatedAt }),
    ...(addedBy === 'api' && { addedBy }),
  }
}
