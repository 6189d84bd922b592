/*
 * Builds the part that opens sessions and types into them for others, and the log of what was
 * typed that way. Each such input is noted with its caller, and then the chat is told that its
 * marks changed. Copying in a terminal is also handled here, because telling which agent is in
 * front may need `hands`.
 */
import { join } from 'node:path'
import { agentNamed } from '../../shared/agents'
import type { ConversationService } from '../conversation/conversation-service'
import { Hands } from '../new-sessions/hands'
import { storedSession } from '../records/store'
import { ApiInputLog } from '../typing/input-log/api-input-log'
import { startCommandReader } from './agents'
import type { Services } from './services'

interface HandsNeeds
  extends Pick<
    Services,
    'app' | 'store' | 'messages' | 'agents' | 'terminals' | 'remote' | 'status' | 'organisation'
  > {
  chats(): ConversationService
}

/** Types into sessions and opens them, and remembers what was typed so. */
export function composeHands({
  app,
  store,
  messages,
  agents,
  terminals,
  remote,
  status,
  organisation,
  chats,
}: HandsNeeds): Pick<Services, 'hands' | 'apiInputs'> {
  const apiInputs = new ApiInputLog(join(app.paths.userData, 'api-inputs.json'))
  // Undefined without a caller, or when the caller's record is gone.
  const nameOf = (id: string | undefined) => id && storedSession(store, id)?.name
  const hands = new Hands({
    store,
    broadcast: messages.broadcast,
    terminals: terminals.host,
    mirror: terminals.mirror,
    relations: organisation.relations,
    sessionFolders: organisation.folders,
    startCommands: startCommandReader(agents),
    newSessionHosts: remote.newSessionHosts,
    watchCodexStart: agents.captures.startCodexCapture,
    restsSince: id => status.activities.restsSince(id),
    pendingInput: id => agents.tracker.getPendingInput(id),
    // The note has to be written first: the chat is told to look again, and would otherwise miss
    // this input.
    noteApiInput: (id, text, { caller, client }, at) => {
      apiInputs.note(id, text, { callerId: caller, callerName: nameOf(caller), client }, at)
      chats().marksChanged(id)
    },
    inputRefusal: remote.inputRefusal,
    reachesHost: remote.reachesHost,
    runElsewhere: remote.runElsewhere,
    restartedAt: remote.restartedAt,
  })
  terminals.mirror.onCopied = async (id, text) => {
    // Whatever else a terminal shows, such as a file, could change what people paste next. On another machine, the agent's own file
    // tells that it runs there.
    const front = await terminals.host.frontProgram(id)
    // True only for a remote session with a conversation whose agent hasn't ended. Then the
    // program in front here can't name the agent, so `hands` reads it; otherwise the local
    // program's `reader` decides.
    const isElsewhere = storedSession(store, id)?.remote?.conversation && !remote.hasAgentEnded(id)
    const agent = isElsewhere ? (await hands.inFront.read(id)).agent : agentNamed(front?.reader)
    if (agent) messages.broadcast('terminalCopy', id, text)
  }
  return { hands, apiInputs }
}
