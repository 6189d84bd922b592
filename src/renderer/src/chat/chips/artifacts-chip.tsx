/*
 * Shows the number of published pages on a chip and, when pressed, a panel with one row for each
 * link. The open state lives here, while the links and what opening one means come from the
 * parent. Choosing a row hands over its address and closes the panel.
 */
import { Link } from 'lucide-react'
import { useState } from 'react'
import { MenuHeading } from '../../ui/layers/menu'
import { ChipPanel, PanelRow } from './chip-panel'
import { StatusChip } from './status-chip'

/** A page that the conversation published. */
interface ArtifactLink {
  /**
   * Also serves as the React key of the row, so it must be unique within the list.
   */
  url: string
  title: string
}

interface ArtifactsChipProps {
  links: readonly ArtifactLink[]
  onOpen(url: string): void
}

export function ArtifactsChip({ links, onOpen }: ArtifactsChipProps) {
  const [isOpen, setIsOpen] = useState(false)
  // Stands after the hook because React needs the same hooks to run in each render, also when
  // there are no links.
  if (links.length === 0) return null
  return (
    <div>
      <StatusChip
        title="Pages this conversation published"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Link size={12} />
        {links.length}
      </StatusChip>
      <ChipPanel label="Artifacts" open={isOpen} align="start" onClose={() => setIsOpen(false)}>
        <MenuHeading>Artifacts</MenuHeading>
        {links.map(({ url, title }) => (
          <PanelRow
            key={url}
            title={url}
            onClick={() => {
              onOpen(url)
              setIsOpen(false)
            }}
          >
            {title}
          </PanelRow>
        ))}
      </ChipPanel>
    </div>
  )
}
