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
  })
}
