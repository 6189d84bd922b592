import type { AgentProgram } from '../agent-program'
import { agentExecutable } from '../processes/agent-processes'
import { splitWords } from '../processes/process-table'
import { readRuledBox } from '../screen/ruled-box'
import { claudeConfigDir, claudeConversations } from './files'
import { claudePieces, hasCursorInClaudeBox } from './input'
import { readClaudeMessages } from './messages'
import { claudeStateOf, claudeVersionOf } from './registry'

/** For another agent. */
const SERVES_TOOLS = /^\S+(?: \S+)? mcp serve\b/

export const claude: AgentProgram = {
  dataPath: claudeConfigDir,
  conversationIds: claudeConversations,
  isInteractive: argv => agentExecutable(splitWords(argv))?.kind === 'claude' && !SERVES_TOOLS.test(argv),
  readBox: readRuledBox,
  ownState: claudeStateOf,
  versionOf: claudeVersionOf,
  hasCursorInBox: hasCursorInClaudeBox,
  piecesOf: claudePieces,
  readMessages: readClaudeMessages,
}
