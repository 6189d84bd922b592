import { CodeXml, ExternalLink, Folder } from 'lucide-react'
import { openAddress, openInEditor, type Printer, revealInFinder } from '../open-outside'
import { Menu, MenuItem } from '../ui/layers/menu'
import type { MenuPoint } from '../ui/layers/menu-point'
import { fileManagerWords } from '../ui/mac'

export interface TerminalSelection extends MenuPoint {
  text: string
  /** The paths that it may stand for, the likeliest first. */
  candidates: readonly string[]
}

interface SelectionMenuProps {
  selection: TerminalSelection
  printer: Printer
  /** The machine that the paths are on, if that isn't this one. */
  remoteHost: string | undefined
  onClose: () => void
}

export const filesElsewhere = (host: string) => `Files on ${host} can’t be opened here`

/** What can be done with the selected text of a terminal. */
export function SelectionMenu({ selection, printer, remoteHost, onClose }: SelectionMenuProps) {
  const { text, candidates } = selection
  const address = /^https?:\/\//i.test(text) ? text : `https://${text}`
  const path = remoteHost ? { disabled: true, title: filesElsewhere(remoteHost) } : {}
  return (
    <Menu kind="selection" label="Selected text" at={selection} width={184} onClose={onClose}>
      <MenuItem {...path} icon={<CodeXml size={14} />} onChoose={() => openInEditor(candidates, printer)}>
        Open in Editor
      </MenuItem>
      <MenuItem {...path} icon={<Folder size={14} />} onChoose={() => revealInFinder(candidates, printer)}>
        {fileManagerWords().reveal}
      </MenuItem>
      <MenuItem icon={<ExternalLink size={14} />} onChoose={() => openAddress(address)}>
        Open as Link
      </MenuItem>
    </Menu>
  )
}
