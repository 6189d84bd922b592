/*
 * Recognises messages that another session sent and turns them into notices. They come either as a
 * queued command in an attachment or as a user record marked meta, and both need an origin of kind
 * 'peer'. The notice and the id are read separately, so that the caller can drop repeated
 * deliveries.
 */
import type { NoticePart } from '../../../shared/conversation/turns'
import { asRecord, type JsonRecord } from '../../disk/json-record'
import { messageContent } from './blocks'

const PEER_ENVELOPE = /<cross-session-message((?:\s[^>]*)?)>([\s\S]*?)<\/cross-session-message>/
const SENDER_NAME = /\sfrom-name="([^"]*)"/

/** The message of another session that a record brought, if it did. */
export function claudePeerNotice(record: JsonRecord): NoticePart | null {
  const attachment = asRecord(record.attachment)
  const attached = record.type === 'attachment'
  if (attached ? attachment.type !== 'queued_command' : record.type !== 'user' || record.isMeta !== true) {
    return null
  }
  const origin = peerOrigin(record)
  if (!origin) return null
  const envelope = attached ? attachment.prompt : messageContent(record)
  const [, attributes = '', body = ''] = (typeof envelope === 'string' && PEER_ENVELOPE.exec(envelope)) || []
  // Of the envelope's text only one line feed at each end is removed, so '\nThe API is ready\n'
  // loses both and inner lines stay.
  const text = typeof origin.body === 'string' ? origin.body : body.replace(/^\n/, '').replace(/\n$/, '')
  if (text.trim() === '') return null
  const name = typeof origin.name === 'string' ? origin.name.trim() : ''
  return { kind: 'notice', text, source: `peer:${name || (SENDER_NAME.exec(attributes)?.[1] ?? '')}` }
}

/** The sender's own id of a message, which may be delivered more than once. */
export function claudePeerId(record: JsonRecord): string | null {
  const { from, msg_id } = peerOrigin(record) ?? {}
  // Sender 's1' and message 'm1' give 's1|m1'; if either is absent or empty there is no id.
  return typeof from === 'string' && typeof msg_id === 'string' && from && msg_id ? `${from}|${msg_id}` : null
}

function peerOrigin(record: JsonRecord): JsonRecord | null {
  const origin = asRecord(record.type === 'attachment' ? asRecord(record.attachment).origin : record.origin)
  return origin.kind === 'peer' ? origin : null
}
