/*
 * Builds the refusals a chat gets back when something it asked for can't be done, and turns errors
 * from typing into the same form. typingRejection reduces an error to a code and a sentence
 * through typingFailure, then either picks one of the fixed refusals or passes the error's own
 * sentence on. Callers that must decide what becomes of a message take the bare code from
 * typingFailure instead.
 */
import type { ChatRejection, RejectionReason } from '../../shared/conversation/chat-result'
import { MAX_CHAT_TEXT_LENGTH } from '../../shared/conversation/chat-result'
import { COMPUTER_WORD } from '../computer-word'
import { Refusal } from '../refusal'
import { UNSEEN } from '../typing/typed-text'

export function reject(reason: RejectionReason, message: string): ChatRejection {
  return { status: 'rejected', reason, message }
}

export const notRunning = () => reject('not_running', 'The terminal for this session is not running.')
export const exited = () => reject('exited', 'The shell in this session has exited.')
export const revoked = () => reject('revoked', `This device was disconnected from the ${COMPUTER_WORD}.`)
export const tooLarge = () =>
  reject('too_large', `Messages are limited to ${MAX_CHAT_TEXT_LENGTH} characters.`)
export const noLongerWaiting = () => reject('empty', 'That message is no longer waiting.')
export const noAgent = () =>
  reject(
    'no_agent',
    'The agent in this session is not running, so the message would go to the shell. Start it in the terminal first.',
  )
export const otherConversation = () =>
  reject(
    'conversation_changed',
    'The agent has moved to another conversation (/resume or /clear), so the message was not sent.',
  )
export const notSubmitted = () =>
  reject(
    'not_submitted',
    'The message is in the terminal input line but was not submitted. Press Enter there, or clear it.',
  )

export const inputBusy = () =>
  reject(
    'input_busy',
    'The terminal input line already has text. Send or clear it in the terminal first, so the two do not mix.',
  )

/** Why a text could not be typed. */
export function typingRejection(error: unknown): ChatRejection {
  const { code, message } = typingFailure(error)
  if (code === 'revoked') return revoked()
  if (code === 'no_agent') return noAgent()
  // It may have taken the text before.
  if (code === 'agent_ended') return reject('no_agent', message)
  if (code === 'input_busy') return inputBusy()
  if (code === 'awaiting_input' || code === 'unreadable') return reject(code, message)
  if (code === 'exited' || code === 'conversation_changed' || code === UNSEEN) return reject(code, message)
  // Codes without a case above end here with their own sentence: 'not_found' becomes
  // 'unknown_session', the rest, such as 'failed' or 'remote_disconnected', 'not_running'.
  return reject(code === 'not_found' ? 'unknown_session' : 'not_running', message)
}

export function typingFailure(error: unknown): { code: string; message: string } {
  // A Refusal brings its code along. Anything else gets 'failed', even a thrown string: new
  // Error('x') gives { code: 'failed', message: 'x' }.
  if (error instanceof Refusal) return error
  return { code: 'failed', message: error instanceof Error ? error.message : String(error) }
}
