import { join } from 'node:path'
import { NEW_OWNER } from '../../shared/drafts'
import { type DraftOwners, Drafts } from '../drafts/drafts'
import { registerDraftRequests } from '../drafts/requests'
import { storedSessionIds, storedWorkspaces } from '../records/store'
import type { Services } from './services'

const PRUNE_DELAY_MS = 1000

/** What is being written anywhere. It goes with the session, the list or the job that it belongs to. */
export function composeDrafts({
  app,
  store,
  messages,
}: Pick<Services, 'app' | 'store' | 'messages'>): Drafts {
  const drafts = new Drafts(join(app.paths.userData, 'drafts.json'), (place, draft, pageId) =>
    messages.tellOthers(pageId, 'draft', place, draft),
  )
  registerDraftRequests(messages, drafts)

  const idsIn = (key: 'inbox' | 'checklists' | 'autocrons') => (store.get(key) ?? []).map(({ id }) => id)
  const sessionIds = () => storedSessionIds(store)
  const workspaceIds = () => storedWorkspaces(store).map(({ id }) => id)
  const owners: DraftOwners = {
    chat: sessionIds,
    thread: sessionIds,
    answer: sessionIds,
    waiting: sessionIds,
    typed: sessionIds,
    review: workspaceIds,
    commit: () => [NEW_OWNER, ...workspaceIds()],
    inbox: () => idsIn('inbox'),
    checklist: () => [NEW_OWNER, ...idsIn('checklists')],
    job: () => [NEW_OWNER, ...idsIn('autocrons')],
  }
  let isDue = false
  const pruneSoon = () => {
    if (isDue) return
    isDue = true
    setTimeout(() => {
      isDue = false
      // Records that were lost may come back, and what was written about them with them.
      if (!store.mayGetBack()) drafts.prune(owners)
    }, PRUNE_DELAY_MS).unref()
  }
  store.on('changed', pruneSoon)
  pruneSoon()
  return drafts
}
