/*
 * Connects the stored workspaces and sessions to the windows' requests, and deals with terminals
 * whose project folder is gone. The requests get the store together with callbacks into other
 * services, such as the one that ends a terminal when its session is removed. For a lost folder, a
 * picker can ask for the new place; the moved workspaces are then broadcast and their terminals
 * follow.
 */
import { sessionFolder } from '../../shared/records/lists'
import { readFrontPrograms } from '../agent-programs/front-programs'
import { findProject } from '../records/moved-project'
import { registerRecordRequests } from '../records/requests'
import { placeOfLastProject } from '../records/workspaces'
import { startCommandReader } from './agents'
import type { Services } from './services'

interface RecordNeeds
  extends Pick<
    Services,
    | 'app'
    | 'desktop'
    | 'store'
    | 'messages'
    | 'agents'
    | 'terminals'
    | 'remote'
    | 'controlApi'
    | 'organisation'
    | 'status'
  > {
  forgetSession(sessionId: string): void
}

export function composeRecords(services: RecordNeeds): void {
  const { app, desktop, store, messages, agents, terminals, remote, controlApi, organisation, status } =
    services
  registerRecordRequests(messages, {
    store,
    homeFolder: app.paths.home,
    downloadsFolder: app.paths.downloads,
    pickFolder: () =>
      desktop.dialogs.pickFolder({
        title: 'Add a folder',
        buttonLabel: 'Add Folder',
        startIn: placeOfLastProject(store),
      }),
    sessionRemoval: {
      forgetSession: id => {
        terminals.host.killTerminal(id)
        services.forgetSession(id)
      },
      removeIfSpentEphemeral: id => controlApi.service.workspaces.removeIfSpentEphemeral(id),
    },
    checklists: organisation.checklists,
    remoteHosts: remote.newSessionHosts,
    startCommands: startCommandReader(agents),
    applySessionStatusSetting: status.applySessionStatusSetting,
    tell: notice => void desktop.dialogs.messageBox(notice),
    readPrograms: async () => {
      const front = await readFrontPrograms(terminals.host.listPtyPids())
      // Without a result from `readFrontPrograms`, that is passed on as it is, so "can't be told"
      // stays apart from an empty map. Terminals with a shell in front get no entry.
      return front && new Map([...front].filter(([, { reader }]) => reader !== 'shell'))
    },
  })

  // One picker at a time. Several terminals can lose the same folder at once; the first one asks,
  // and the others return without waiting in a queue.
  let isAsking = false
  terminals.host.onLostFolder = async sessionId => {
    if (isAsking) return
    isAsking = true
    try {
      const moved = await findProject(store, sessionId, options => desktop.dialogs.pickFolder(options))
      for (const workspace of moved) {
        messages.broadcast('controlApiSession', {
          type: 'workspaceMoved',
          workspaceId: workspace.id,
          workspace,
        })
        for (const session of workspace.sessions) {
          // A remote session's folder lies on its host, so a move on this machine doesn't concern
          // it.
          if (!session.remote) terminals.host.moveTo(session.id, sessionFolder({ workspace, session }))
        }
      }
    } catch (error) {
      console.error('[records] The project could not be moved to its new place:', error)
    } finally {
      // Must also happen after a failure or a cancelled picker, or no lost folder would be asked
      // about again until the app restarts.
      isAsking = false
    }
  }
}
