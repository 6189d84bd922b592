export type DropPlace = 'before' | 'after'

/** The side of a row on which something dragged over it would land. */
export const folderDropPlace = (
  clientY: number,
  { top, height }: Pick<DOMRect, 'top' | 'height'>,
): DropPlace => (clientY < top + height / 2 ? 'before' : 'after')

/** The same list when nothing changes. */
export function moveSessionFolder(
  ids: readonly string[],
  draggedId: string,
  targetId: string,
  place: DropPlace,
): readonly string[] {
  if (draggedId === targetId || !ids.includes(draggedId) || !ids.includes(targetId)) return ids
  const others = ids.filter(id => id !== draggedId)
  const moved = others.toSpliced(others.indexOf(targetId) + (place === 'after' ? 1 : 0), 0, draggedId)
  return moved.every((id, index) => id === ids[index]) ? ids : moved
}
