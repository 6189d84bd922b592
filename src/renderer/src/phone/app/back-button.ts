import { isCovered, onLayersChange, topBar } from '../../ui/layers/keyboard'

/** For what closes with that key. */
export const pressEscape = () =>
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }))

/**
 * Menus, sheets and searches have no place in the history. Where a phone has a button or stroke of its own for Back, that closes
 * the one on top, in place of leaving what lies below.
 */
export function installBackButton(): void {
  if (!('CloseWatcher' in window)) return
  let watcher: CloseWatcher | null = null
  const follow = () => {
    const isWanted = isCovered() || topBar() !== undefined
    if (isWanted === (watcher !== null)) return
    watcher?.destroy()
    watcher = isWanted ? new CloseWatcher() : null
    if (watcher) watcher.onclose = close
  }
  const close = () => {
    watcher = null
    if (isCovered()) pressEscape()
    else topBar()?.close()
    // Another one may lie below, or this one may have to stay.
    follow()
  }
  onLayersChange(follow)
  // What was opened since lies above a search, and gives it back.
  window.navigation?.addEventListener('currententrychange', follow)
}
