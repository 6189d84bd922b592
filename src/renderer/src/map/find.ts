import type { MapNode } from '../../../shared/organisation/map'
import { wordSearch } from '../../../shared/text/word-search'

/** The sessions whose names hold every word, from the top of the map to its bottom. */
export function mapFindMatches(
  nodes: readonly MapNode[],
  nameOf: (sessionId: string) => string | undefined,
  query: string,
): string[] {
  if (query.trim() === '') return []
  const matches = wordSearch(query)
  return nodes
    .filter(({ id }) => matches(nameOf(id) ?? ''))
    .sort((a, b) => a.y - b.y || a.x - b.x)
    .map(({ id }) => id)
}

/** The next match, around both ends. */
export const stepMapFind = (count: number, index: number, direction: 1 | -1) =>
  count === 0 ? 0 : (index + direction + count) % count

/** Scrolls to the middle of a pill. */
export function scrollToMapNode(
  { x, y, width }: MapNode,
  zoom: number,
  { clientWidth, clientHeight }: { clientWidth: number; clientHeight: number },
) {
  return {
    left: Math.max(0, (x + width / 2) * zoom - clientWidth / 2),
    top: Math.max(0, y * zoom - clientHeight / 2),
  }
}
