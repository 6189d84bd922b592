/*
 * Connects the window's requests to the checklist and to the guides for the control API. The
 * handlers pass on what these return, a promise included; only opening the docs turns its result
 * into an `Outcome`.
 */
import type { WindowRequests } from '../../bridge/types'
import type { Openers } from '../../platform/openers'
import type { Outcome } from '../../shared/records/results'
import type { ControlApiGuides } from './agent-skill'
import type { GettingStarted } from './getting-started'

export function registerGettingStartedRequests(
  requests: WindowRequests,
  checklist: GettingStarted,
  guides: ControlApiGuides,
  openers: Pick<Openers, 'openPath'>,
): void {
  requests.handle('gettingStartedGet', () => checklist.get())
  requests.handle('gettingStartedBegin', () => checklist.begin())
  requests.handle('gettingStartedDismiss', () => checklist.dismiss())
  requests.handle('gettingStartedCheck', () => checklist.check())

  requests.handle('getSkillCommand', () => guides.skillCommand)
  requests.handle('openControlApiDocs', async (): Promise<Outcome> => {
    // An error text becomes a failed outcome that the window can show, while a rejected promise
    // stays a rejection.
    const error = await openers.openPath(guides.page)
    return error ? { success: false, error } : { success: true }
  })
}
