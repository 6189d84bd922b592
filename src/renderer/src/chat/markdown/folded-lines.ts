/** What is selected, with all lines of the folded code blocks that the selection goes past. */
export const selectedWords = (selection: Selection): string =>
  selection.rangeCount === 0 ? '' : withFoldedLines(selection.getRangeAt(0), () => selection.toString())

/** Reads as if the folded code blocks that the range goes past were open. */
export function withFoldedLines<Result>(range: Range, read: () => Result): Result {
  const { commonAncestorContainer: around } = range
  const folds = around instanceof Element ? [...around.querySelectorAll<HTMLElement>('[data-folded]')] : []
  const added = folds
    .filter(fold => goesPast(range, fold))
    .map(fold => {
      const lines = new Text(fold.dataset['folded'])
      fold.parentElement!.querySelector('code')!.append(lines)
      return lines
    })
  try {
    return read()
  } finally {
    for (const lines of added) lines.remove()
  }
}

/** Words behind it are selected, too. A triple click on the last line shown only goes as far as these. */
function goesPast(range: Range, fold: Element): boolean {
  if (!range.intersectsNode(fold)) return false
  const behind = range.cloneRange()
  behind.setStartAfter(fold)
  return behind.toString().trim() !== ''
}
