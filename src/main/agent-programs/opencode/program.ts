/*
 * Binds OpenCode's own functions for its data path, command line, input box and screen messages to
 * the AgentProgram shape, so that callers reach them by agent kind through AGENT_PROGRAMS.
 */
import type { AgentProgram } from '../agent-program'
import { isInteractiveOpencode } from './command'
import { opencodeDatabasePath } from './files'
import {
  hasCursorInOpencodeComposer,
  opencodeKeysBeforeEnter,
  opencodePieces,
  readOpencodeInput,
} from './input'
import { readOpencodeMessages } from './messages'

export const opencode: AgentProgram = {
  dataPath: opencodeDatabasePath,
  isInteractive: isInteractiveOpencode,
  readBox: readOpencodeInput,
  hasCursorInBox: hasCursorInOpencodeComposer,
  piecesOf: opencodePieces,
  keysBeforeEnter: opencodeKeysBeforeEnter,
  readMessages: readOpencodeMessages,
}
