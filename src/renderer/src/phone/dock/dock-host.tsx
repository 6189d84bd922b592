/*
 * Shows the dock's list and, when the current place names a file, that file as well. Which file is
 * open is read from usePlace and not held in state here, so opening and closing both go through
 * the navigation functions. With canOpen false, the list gets no way to open documents, and a file
 * in the place isn't drawn.
 */
import { Suspense } from 'react'
import { LatePart } from '../app/late-part'
import { smallPart } from '../app/lazy-part'
import { backAndThen, closeFile, closePanel, openFile, usePlace } from '../app/navigation'
import { PhoneDockPanel } from './dock-panel'

const OpenedFile = smallPart(() => import('../files/opened-file'))

interface DockHostProps {
  /** A device that only watches opens no documents. */
  canOpen: boolean
  onOpenSession(sessionId: string): void
}

/** The Mac's dock, with what is opened from it. */
export default function DockHost({ canOpen, onOpenSession }: DockHostProps) {
  const file = usePlace(place => place.file)
  return (
    <>
      <PhoneDockPanel
        onClose={closePanel}
        onOpenSession={onOpenSession}
        onOpenDoc={
          canOpen
            ? ({ key, title, session }) => openFile({ dock: key, title, sessionId: session?.id ?? null })
            : undefined
        }
      />
      {canOpen && file && (
        <Suspense fallback={<LatePart />}>
          <OpenedFile
            target={file}
            onClose={closeFile}
            onOpenChat={sessionId => backAndThen(() => onOpenSession(sessionId))}
          />
        </Suspense>
      )}
    </>
  )
}
