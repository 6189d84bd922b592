import type { SessionRelation } from '../../shared/organisation/relations'

/** Which sessions belong together. None can be related yet. */
export class SessionRelations {
  list(): SessionRelation[] {
    return []
  }
}
