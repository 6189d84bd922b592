/*
 * Turns a value of unknown shape into a RemoteTarget that is built key by key, so keys it doesn't
 * know, such as conversation, don't get through. A bad host, cwd, command or tmux makes the whole
 * result null; an unusable hostId is just dropped.
 */
import type { RemoteTarget } from '../../../shared/records/workspaces'
import { isValidRemoteHost } from '../../../shared/remote/host-name'
import { isOneLine, isValidRemoteCwd } from '../../../shared/remote/hosts'
import { isValidTmuxName } from '../../../shared/remote/tmux'
import { isRecord } from '../../disk/json-record'

const HOST_ID = /^[A-Za-z0-9-]{1,64}$/
const MAX_COMMAND = 4096

/** Where a new session is to run, as others asked for it; null when some of it can't be used. */
export function readRemoteTarget(value: unknown): RemoteTarget | null {
  if (!isRecord(value)) return null
  const { hostId, tmux } = value
  const host = typeof value['host'] === 'string' ? value['host'].trim() : ''
  const cwd = readLine(value['cwd'], isValidRemoteCwd)
  // The length is taken after trimming: 4096 characters pass, 4097 don't.
  const command = readLine(value['command'], text => text.length <= MAX_COMMAND && isOneLine(text))
  if (!isValidRemoteHost(host) || cwd === null || command === null) return null

  const target: RemoteTarget = { host }
  if (typeof hostId === 'string' && HOST_ID.test(hostId)) target.hostId = hostId
  // This branch returns before cwd and command are set, though both had to be valid to get here.
  if (tmux != null) {
    if (!isRecord(tmux)) return null
    const { socket, name } = tmux
    if ((socket !== 'orvane' && socket !== 'default') || !isValidTmuxName(name)) return null
    return { ...target, tmux: { socket, name } }
  }
  if (cwd !== '' && cwd !== '~') target.cwd = cwd
  if (command !== '') target.command = command
  return target
}

/** Trimmed; empty when there is none, null when it isn't valid. */
function readLine(value: unknown, isValid: (text: string) => boolean): string | null {
  // The empty string means that nothing was asked for, so callers must compare with null to notice
  // a refusal.
  if (value == null) return ''
  const text = typeof value === 'string' ? value.trim() : null
  return text !== null && isValid(text) ? text : null
}
