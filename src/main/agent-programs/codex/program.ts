/*
 * Gathers the Codex functions for its folder, arguments, composer, messages and title into one
 * object with the shape that all agent programs share; no logic is added, and readsFirstLine is
 * the one plain value set here.
 */
import type { AgentProgram } from '../agent-program'
import { isCodexOnScreen } from './arguments'
import {
  codexKeysBeforeEnter,
  codexPieces,
  codexQueueKey,
  hasCursorInCodexComposer,
  readCodexInput,
} from './input'
import { codexConversations, codexHome } from './rollouts'
import { readCodexMessages } from './shown-message'
import { stateInTitle } from './title'

export const codex: AgentProgram = {
  dataPath: codexHome,
  conversationIds: codexConversations,
  isInteractive: isCodexOnScreen,
  readBox: readCodexInput,
  hasCursorInBox: hasCursorInCodexComposer,
  piecesOf: codexPieces,
  keysBeforeEnter: codexKeysBeforeEnter,
  queueKey: codexQueueKey,
  readsFirstLine: true,
  readMessages: readCodexMessages,
  stateInTitle,
}
