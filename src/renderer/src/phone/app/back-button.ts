import { isCovered, onLayersChange } from '../../ui/layers/keyboard'

/**
 * Menus and sheets have no place in the history. Where a phone has a button or stroke of its own for Back, that closes the one on
 * top, as Escape does, in place of leaving what lies below.
 */
export function installBackButton(): void {
  if (!('CloseWatcher' in window)) return
  let watcher: CloseWatcher | null = null
  const follow = () => {
    if (isCovered() === (watcher !== null)) return
    watcher?.destroy()
    watcher = isCovered() ? new CloseWatcher() : null
    if (watcher) watcher.onclose = close
  }
  const close = () => {
    watcher = null
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }))
    // Another one may lie below, or this one may have to stay.
    follow()
  }
  onLayersChange(follow)
}
