/*
 * Builds the menu as plain data: most items only name a role, and one carries a click handler of
 * its own. That handler gets the focused window and either closes a plugin's tab or pane or asks
 * the window to close. The main window is looked up at each click, so it may come and go after the
 * menu is built.
 */
import type { AppWindow } from '../../platform/app-window'
import type { MenuItem, MenuSection } from '../../platform/menu'
import { type PluginFrameClose, pluginFrameFocused } from './plugin-frame-close'

interface MenuDependencies {
  applicationName: string
  isMac: boolean
  mainWindow(): AppWindow | null
  pluginFrameClose: PluginFrameClose
}

/** The application menu. Its Close item is our own: in a plugin's frame it closes the plugin, not the window. */
export function applicationMenu(deps: MenuDependencies): MenuSection[] {
  const separator = { type: 'separator' } as const
  const macItems: MenuItem[] = [
    { role: 'services' },
    separator,
    { role: 'hide' },
    { role: 'hideOthers' },
    { role: 'unhide' },
    separator,
  ]
  return [
    {
      label: deps.applicationName,
      items: [{ role: 'about' }, separator, ...(deps.isMac ? macItems : []), { role: 'quit' }],
    },
    {
      label: 'Edit',
      items: [
        { role: 'undo' },
        { role: 'redo' },
        separator,
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'selectAll' },
      ],
    },
    {
      label: 'Window',
      items: [
        { role: 'minimize' },
        {
          id: 'window-close',
          label: 'Close Window',
          accelerator: 'CmdOrCtrl+W',
          click: focused => closeWindow(focused, deps),
        },
        { role: 'togglefullscreen' },
      ],
    },
  ]
}

/**
 * Without a focused window the main one stands in, but only for a plugin's frame: if none has the
 * keyboard there either, nothing is closed.
 */
function closeWindow(focused: AppWindow | null, { mainWindow, pluginFrameClose }: MenuDependencies): void {
  const frame = focused?.focusedFrame?.address.slice(0, 40) ?? '-'
  console.log(`[window-close] menu click · window ${focused ? 'browser' : 'none'} · focused frame ${frame}`)
  const window = focused ?? mainWindow()
  // Naming the menu as the origin lets `send` drop this click when the key reported the same press
  // up to 1000 ms before. Otherwise one press could close two plugins.
  if (window && pluginFrameFocused(window)) pluginFrameClose.send(window, 'menu')
  else focused?.askToClose()
}
