/*
 * Sorts each transcript record to the code that turns it into conversation turns, changing the
 * shared parse state in place. A message from a peer session is looked for first and ends the work
 * on its record. Other records are dropped when marked meta, or else handed on by their type; an
 * unknown type changes nothing.
 */
import type { NoticePart } from '../../../shared/conversation/turns'
import type { JsonRecord } from '../../disk/json-record'
import { foldAssistant } from './fold-answer'
import { takeNotification } from './fold-notification'
import { foldAttachment, foldUser } from './fold-prompt'
import { foldSystem } from './fold-system'
import { claudePeerId, claudePeerNotice } from './peers'
import { type ClaudeParseState, timeOf } from './state'

/** Takes one record of a Claude Code transcript into the turns. */
export function foldClaudeRecord(state: ClaudeParseState, record: JsonRecord): void {
  const peer = claudePeerNotice(record)
  if (peer) {
    foldPeerNotice(state, record, peer)
    return
  }
  // Has to follow the peer check: a peer message written as a user record is itself marked meta
  // and would be lost here.
  if (record.isMeta === true) return
  switch (record.type) {
    case 'user':
      foldUser(state, record)
      break
    case 'assistant':
      foldAssistant(state, record)
      break
    case 'system':
      foldSystem(state, record)
      break
    case 'attachment':
      foldAttachment(state, record)
      break
    case 'queue-operation':
      if (record.operation === 'enqueue') takeNotification(state, record.content, timeOf(record))
      break
  }
}

function foldPeerNotice(state: ClaudeParseState, record: JsonRecord, notice: NoticePart): void {
  const id = claudePeerId(record)
  if (id !== null) {
    // The first delivery wins; a message without an id can't be matched and is shown each time.
    if (state.peersSeen.has(id)) return
    state.peersSeen.add(id)
  }
  state.turns.push({ role: 'user', ts: timeOf(record), parts: [notice] })
}
