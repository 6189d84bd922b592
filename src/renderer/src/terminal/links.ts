import { WebLinksAddon } from '@xterm/addon-web-links'
import type { IDisposable, Terminal } from '@xterm/xterm'
import { isLinkAllowed } from '../../../shared/link-schemes'
import { openAddress } from '../open-outside'
import { showToast } from '../ui/notices/toast'

type OpenLink = (uri: string) => void

/** The one gate for every address that a terminal opens. */
export function openLinkExternally(uri: string, extraSchemes?: readonly string[]): void {
  if (!isLinkAllowed(uri, extraSchemes)) {
    const scheme = uri.split(':', 1)[0]
    console.warn('[Terminal] Blocked link with a scheme that is not allowed:', scheme)
    showToast({ tone: 'failed', text: `Links with “${scheme}:” are not opened from a terminal.` })
    return
  }
  void openAddress(uri)
}

/** Finds links in the output, web addresses unless there is another pattern. */
export function detectLinks(terminal: Terminal, open: OpenLink, pattern?: RegExp): IDisposable {
  // The addon looks for all matches itself and takes no pattern that does.
  const urlRegex = pattern && new RegExp(pattern.source, pattern.flags.replace('g', ''))
  const addon = new WebLinksAddon((event, uri) => isClick(event, terminal) && open(uri), { urlRegex })
  terminal.loadAddon(addon)
  return addon
}

/** Opens the links that a program prints behind a text of its own; a tooltip says where they lead. */
export function handleHyperlinks(terminal: Terminal, open: OpenLink): void {
  const tip = (text: string) => {
    terminal.element!.title = text
  }
  terminal.options.linkHandler = {
    allowNonHttpProtocols: true,
    activate: (event, uri) => isClick(event, terminal) && open(uri),
    hover: (_event, uri) => tip(uri),
    leave: () => tip(''),
  }
}

/** The emulator also reports other buttons, and the end of a selection that lies within the link. */
const isClick = (event: MouseEvent, terminal: Terminal) => event.button === 0 && !terminal.hasSelection()
