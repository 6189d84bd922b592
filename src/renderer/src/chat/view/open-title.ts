import { BROWSER_PAGE_EXTENSIONS, fileLineTarget, SYSTEM_TYPES } from '../../../../shared/text/file-paths'

/** What a link to a file says: where it opens, and with which keys elsewhere. */
export function chatOpenTitle(target: string, onMac: boolean): string {
  const { path } = fileLineTarget(target)
  const name = path.slice(path.lastIndexOf('/') + 1)
  const kind = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  const [outside, beside] = onMac ? ['⌘', '⌥'] : ['Ctrl+', 'Alt+']
  if (BROWSER_PAGE_EXTENSIONS.has(kind)) {
    return `Open ${target} — ${outside}click: browser · ${beside}click: side by side`
  }
  return SYSTEM_TYPES.has(kind) ? `Open ${target}` : `Open ${target} — ${outside}click: default app`
}
