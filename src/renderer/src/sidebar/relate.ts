/*
 * Puts one session under another and words the result for the person. The checks run before any
 * change: a closed session and a loop end the call early. Hand-made parents in the way are removed
 * instead of adding a relation; only without them is a new one added.
 */
import { handParentsInTheWay, wouldMakeLoop } from '../../../shared/organisation/relations'
import { findSession } from '../../../shared/records/lists'
import { readModel } from '../model/model'
import { readSessionRelations } from '../model/pushed/session-relations'
import { CLOSED_MEANWHILE } from '../model/split/split'

/** Puts a session under another one. Answers what became of it, in words, or rejects with the reason. */
export async function relateSessions(targetId: string, draggedId: string): Promise<string> {
  const { workspaces } = readModel()
  if (!findSession(workspaces, draggedId)) return CLOSED_MEANWHILE
  const relations = readSessionRelations()
  // A session that is not in the model is called by the first eight characters of its id.
  const nameOf = (id: string) => findSession(workspaces, id)?.session.name ?? id.slice(0, 8)
  const [target, dragged] = [nameOf(targetId), nameOf(draggedId)]
  if (wouldMakeLoop(relations, targetId, draggedId, workspaces)) {
    throw new Error(`Can't put ${dragged} under ${target}: ${target} is below it`)
  }

  // If `lead` opened `work` and `other` was set over it by hand, dragging `work` to `lead` only
  // removes the relation from `other`.
  const inTheWay = handParentsInTheWay(relations, targetId, draggedId, workspaces)
  if (inTheWay.length > 0) {
    try {
      // One refusal rejects the whole, though other removals may have gone through.
      await Promise.all(inTheWay.map(({ from }) => window.api.removeSessionRelation(from, draggedId)))
      return `${dragged} is back under ${target}`
    } catch (error) {
      console.error('[sidebar] a session could not be moved:', error)
      throw new Error('Could not move the session')
    }
  }
  try {
    const isNew = await window.api.addSessionRelation(targetId, draggedId)
    return isNew ? `${dragged} is now under ${target}` : `Already related: ${dragged} ↔ ${target}`
  } catch (error) {
    console.error('[sidebar] two sessions could not be related:', error)
    throw new Error('Could not relate the sessions')
  }
}
