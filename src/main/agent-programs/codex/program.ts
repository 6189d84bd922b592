import type { AgentProgram } from '../agent-program'
import { agentExecutable } from '../processes/agent-processes'
import { splitWords } from '../processes/process-table'
import { isCodexServer } from './arguments'
import { codexPieces, hasCursorInCodexComposer, readCodexInput } from './input'
import { codexConversations, codexHome } from './rollouts'
import { readCodexMessages } from './shown-message'

export const codex: AgentProgram = {
  dataPath: codexHome,
  conversationIds: codexConversations,
  isInteractive: argv => agentExecutable(splitWords(argv))?.kind === 'codex' && !isCodexServer(argv),
  readBox: readCodexInput,
  hasCursorInBox: hasCursorInCodexComposer,
  piecesOf: codexPieces,
  readsFirstLine: true,
  readMessages: readCodexMessages,
}
