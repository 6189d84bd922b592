import { wordSearch } from '../text/word-search'
import type { RelatedSession, SessionTree } from './session-tree'

/** Which of the sessions around one are shown. */
export type RelationPart = 'all' | 'above' | 'beside' | 'below' | 'also'

export function entriesForFilter(tree: SessionTree, part: RelationPart): readonly RelatedSession[] {
  const { ancestors, siblings, descendants, other } = tree
  const parts = { above: ancestors, beside: siblings, below: descendants, also: other }
  return part === 'all' ? [...descendants, ...ancestors, ...siblings, ...other] : parts[part]
}

/** The tree with only those sessions that a person searched for by name, or by the name of their workspace. */
export function treeMatchingName(tree: SessionTree, query: string): SessionTree {
  if (query.trim() === '') return tree
  const matches = wordSearch(query)
  const named = ({ session, workspace }: RelatedSession) => matches(`${session.name} ${workspace.name}`)
  return {
    ancestors: tree.ancestors.filter(named),
    siblings: tree.siblings.filter(named),
    descendants: tree.descendants.filter(named),
    other: tree.other.filter(named),
  }
}
