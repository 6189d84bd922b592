import type { StatusService } from '../../monitor/status-service'
import type { ControlApiService } from '../control-api-service'
import { checklistRoutes } from './checklist-routes'
import { type Crons, cronRoutes } from './cron-routes'
import { generalRoutes } from './general-routes'
import { hostRoutes } from './host-routes'
import { inboxRoutes } from './inbox-routes'
import { queueRoutes } from './queue-routes'
import type { Route } from './route'
import { sessionFolderRoutes } from './session-folder-routes'
import { sessionRoutes } from './session-routes'

export interface RouteServices {
  service: ControlApiService
  /** The queues of the person's status command. */
  queues?: StatusService | undefined
  /** Missing as long as no prompts run on a schedule. */
  crons?: Crons | undefined
  appVersion: string
}

/** Everything that can be asked by plain HTTP. No two routes take the same request. */
export function buildRoutes({ service, queues, crons, appVersion }: RouteServices): Route[] {
  return [
    ...generalRoutes(service, appVersion),
    ...sessionRoutes(service),
    ...sessionFolderRoutes(service),
    ...inboxRoutes(service),
    ...hostRoutes(service),
    ...checklistRoutes(service),
    ...cronRoutes(crons),
    ...queueRoutes(queues),
  ]
}
