import type { MenuItem } from './menu'

/**
 * The icon in the system's bar. No part of this layer can draw there, so while it exists, the way back to the
 * application is to start it again or to bring one of its hidden windows back: both count as a click on it.
 */
export class Tray {
  menu: MenuItem[] = []

  constructor(
    readonly tooltip: string,
    readonly onClick: () => void,
  ) {}

  /** Answers false when there is no such item to click. */
  choose(label: string): boolean {
    const item = this.menu.find(one => 'label' in one && one.label === label)
    if (!item || !('label' in item) || item.enabled === false) return false
    item.click?.(null)
    return true
  }
}
