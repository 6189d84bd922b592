/*
 * Gathers what the main process asks of Claude Code from the modules beside it; only the test for
 * an interactive process is put together here.
 */
import type { AgentProgram } from '../agent-program'
import { agentExecutable } from '../processes/agent-processes'
import { splitWords } from '../processes/process-table'
import { readRuledBox } from '../screen/ruled-box'
import { claudeConfigDir, claudeConversations } from './files'
import { claudeKeysBeforeEnter, claudePieces, hasCursorInClaudeBox } from './input'
import { readClaudeMessages } from './messages'
import { claudeStateOf, claudeVersionOf, isFormerClaude } from './registry'

/** For another agent. */
const SERVES_TOOLS = /^\S+(?: \S+)? mcp serve\b/

export const claude: AgentProgram = {
  dataPath: claudeConfigDir,
  conversationIds: claudeConversations,
  // An `mcp serve` process has the same executable, so its words must rule it out. The pattern
  // allows one word in between, as in `node claude mcp serve`.
  isInteractive: argv => agentExecutable(splitWords(argv))?.kind === 'claude' && !SERVES_TOOLS.test(argv),
  readBox: readRuledBox,
  ownState: claudeStateOf,
  versionOf: claudeVersionOf,
  isFormer: isFormerClaude,
  hasCursorInBox: hasCursorInClaudeBox,
  piecesOf: claudePieces,
  keysBeforeEnter: claudeKeysBeforeEnter,
  readMessages: readClaudeMessages,
}
