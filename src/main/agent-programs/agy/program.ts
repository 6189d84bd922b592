import type { AgentProgram } from '../agent-program'
import { readRuledBox } from '../screen/ruled-box'
import { asKeysOrPaste } from '../text-pieces'
import { isInteractiveAgy } from './command'
import { agyConversations, agyDataDir } from './files'

export const agy: AgentProgram = {
  dataPath: agyDataDir,
  conversationIds: agyConversations,
  isInteractive: isInteractiveAgy,
  readBox: readRuledBox,
  hasCursorInBox: () => null,
  piecesOf: text => asKeysOrPaste(text),
}
