import type { WindowRequests } from '../../bridge/types'
import type { ControlApiService } from './control-api-service'

/** What the pages ask about the sessions in which others work. */
export function registerControlApiRequests(requests: WindowRequests, service: ControlApiService): void {
  requests.handle('releaseAiSession', (_, id) => service.aiControl.clearAiControl(id))
  requests.handle('peekSessions', (_, ids: unknown) =>
    service.listings.peekSessions(Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : []),
  )
}
