/*
 * Chooses the panel for an opened target: a path that is no page to draw goes to the file panel,
 * anything else to the document panel.
 */
import { type FileTarget, openFile } from '../app/navigation'
import { PhoneDocPanel } from './document-panel'
import { PhoneFilePanel } from './file-panel'
import { isDocument } from './file-words'

interface OpenedFileProps {
  target: FileTarget
  onClose(): void
  onOpenChat(sessionId: string): void
}

/** Whatever was opened lies over everything else. What it names takes its place. */
export default function OpenedFile({ target, onClose, onOpenChat }: OpenedFileProps) {
  // Compared by content, so another path or line mounts a fresh panel, while an equal target keeps
  // it mounted.
  const key = JSON.stringify(target)
  if ('path' in target && !isDocument(target.path, target.line)) {
    return <PhoneFilePanel key={key} target={target} onClose={onClose} />
  }
  return (
    <PhoneDocPanel
      key={key}
      target={target}
      onClose={onClose}
      onOpenFile={(sessionId, path) => openFile({ sessionId, path })}
      onOpenChat={onOpenChat}
    />
  )
}
