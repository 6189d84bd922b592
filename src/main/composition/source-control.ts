/*
 * Registers the request handlers for Git, GitHub and reviews on the window messages, and gives
 * them what they need of the store and the hands.
 */
import { storedWorkspaces } from '../records/store'
import { registerGitHubRequests } from '../source-control/github-requests'
import { registerSourceControlRequests } from '../source-control/requests'
import { registerReviewRequests } from '../source-control/review/requests'
import type { Services } from './services'

/** Git, GitHub, and the review of what the agents changed. */
export function composeSourceControl({
  store,
  messages,
  hands,
}: Pick<Services, 'store' | 'messages' | 'hands'>): void {
  registerSourceControlRequests(messages)
  registerGitHubRequests(messages, (pageId, prompt) => messages.tell(pageId, 'ghSignIn', prompt))
  registerReviewRequests(messages, {
    // Looked up at each call, so a workspace added later is found; an unknown id gives undefined.
    findWorkspace: id => storedWorkspaces(store).find(workspace => workspace.id === id),
    typeComment: hands.typing.leaveComment,
  })
}
