import type { InboxRequest } from '../../shared/organisation/inbox'

/** What sessions ask of the person. None can ask yet. */
export class InboxStore {
  list(): InboxRequest[] {
    return []
  }
}
