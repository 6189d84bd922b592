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
  // Something else has taken the place of a box that isn't drawn.
  hasCursorInBox: screen => (readRuledBox(screen) ? null : false),
  piecesOf: text => asKeysOrPaste(text),
}
