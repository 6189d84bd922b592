import type { AgentProgram } from '../agent-program'
import { readRuledBox } from '../screen/ruled-box'
import { isInteractiveAgy } from './command'
import { agyConversations, agyDataDir } from './files'

export const agy: AgentProgram = {
  dataPath: agyDataDir,
  conversationIds: agyConversations,
  isInteractive: isInteractiveAgy,
  readBox: readRuledBox,
}
