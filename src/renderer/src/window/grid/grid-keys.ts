/*
 * Moves the keyboard between the terminals of the grid, in the order of `gridViewSessionIds` and
 * round at both ends.
 */
import { readModel } from '../../model/model'
import { focusSessionNow } from '../../model/session-view/input-focus'
import { activeShortcuts } from '../../shortcuts/active-shortcuts'
import { pressedShortcuts } from '../../shortcuts/platform-keys'

/** The keys that lead from pane to pane lead from terminal to terminal here. */
export function answerGridKeys(): void {
  // Listens in the capture phase, so a key taken here is stopped before it reaches the terminal.
  window.addEventListener('keydown', event => take(event) && event.stopPropagation(), true)
}

function take(event: KeyboardEvent): boolean {
  const { nextSplitPane, prevSplitPane } = activeShortcuts()
  const [direction] = pressedShortcuts(event, [
    ['next', nextSplitPane],
    ['previous', prevSplitPane],
  ])
  if (!direction) return false
  event.preventDefault()
  const ids = readModel().gridViewSessionIds
  const holder = document.activeElement?.closest<HTMLElement>('[data-session-id]')
  // Gives -1 when the focus is in no cell.
  const from = ids.indexOf(holder?.dataset['sessionId'] ?? '')
  // With three terminals, next from 2 gives 3 % 3 = 0, and previous from 0 gives -1, which `at`
  // reads as the last. From -1, next leads to the first and previous to the last.
  const next = direction === 'next' ? from + 1 : Math.max(from, 0) - 1
  const id = ids.at(next % ids.length)
  if (id !== undefined) focusSessionNow(id)
  return true
}
