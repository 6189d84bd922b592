import type { AppWindow } from '../../platform/app-window'

const PLUGIN_FRAME_CLOSE_DEDUPE_MS = 1000

export const pluginFrameFocused = (window: AppWindow): boolean => {
  const frame = window.focusedFrame
  return frame !== null && !frame.isMain && frame.address.startsWith('orvane-plugin:')
}

/**
 * The close key while a plugin's frame has the keyboard closes the plugin's tab or pane, not the window. The
 * system may report one press twice: as a key and as a click on the menu's item.
 */
export class PluginFrameClose {
  private pluginFrameCloseKeyAt = 0

  send(window: AppWindow, from: 'key' | 'menu', now = Date.now()): void {
    if (from === 'menu' && now - this.pluginFrameCloseKeyAt <= PLUGIN_FRAME_CLOSE_DEDUPE_MS) return
    if (from === 'key') this.pluginFrameCloseKeyAt = now
    console.log(`[plugin-frame-close] ${from}: closing the plugin's tab or pane instead of the window`)
    window.post(['event', 'pluginFrameCloseKey'])
  }
}
