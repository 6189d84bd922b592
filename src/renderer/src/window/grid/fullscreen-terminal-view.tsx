import { type CSSProperties, useEffect, useEffectEvent } from 'react'
import { findSession } from '../../../../shared/records/lists'
import { remoteHostLabel } from '../../../../shared/remote/host-name'
import { refreshWorkspacesFromStore } from '../../model/edits/workspaces'
import { changeModel, readModel, useWindow } from '../../model/model'
import { focusSessionInput, keyboardIsLost } from '../../model/session-view/input-focus'
import { TerminalView } from '../../terminal/terminal-view'
import { Tooltips } from '../../ui/layers/tooltips'
import { Toasts } from '../../ui/notices/toast'
import { EmptyPlace } from '../../ui/places'
import { SplitTerminalHeader } from '../split/split-terminal-header'
import { keyboardAtFirst } from '../window-mode'
import styles from './fullscreen-terminal-view.module.css'

/** A second window that shows the main window's split on another screen. */
export function FullscreenTerminalView() {
  const ids = useWindow(model => model.gridViewSessionIds)
  const isLoaded = useWindow(model => model.sessionsRestored)
  useUnknownSessions(ids)
  // Tells the two windows apart where the desktop lists them.
  useEffect(() => {
    document.title = 'Grid View – Orvane'
  }, [])
  // A terminal that is there from the beginning doesn't ask for the keyboard.
  const takeKeyboard = useEffectEvent(() => {
    if (keyboardAtFirst && keyboardIsLost()) focusSessionInput(keyboardAtFirst)
  })
  useEffect(() => {
    if (isLoaded) takeKeyboard()
  }, [isLoaded])
  /** One that the person closes hands it on. One that goes by itself doesn't: they may still be writing there. */
  const remove = (sessionId: string) => {
    changeModel({ gridViewSessionIds: ids.filter(other => other !== sessionId) })
    setTimeout(() => takeKeyboardAfter(sessionId))
  }

  if (ids.length === 0) {
    return (
      <main className={styles.empty}>
        <EmptyPlace title="No terminals to display" text="Close this window" />
      </main>
    )
  }
  return (
    <>
      <div className={styles.window}>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: a press leaves the keyboard in its terminal */}
        <header className={styles.title} onMouseDown={event => event.preventDefault()}>
          Grid View ({ids.length})
        </header>
        <main className={styles.grid} data-shape={getGridClass(ids.length)}>
          {isLoaded &&
            // In an order that never changes: a terminal that moved within the page would lose its screen.
            ids
              .toSorted()
              .map(id => (
                <Cell key={id} sessionId={id} place={placeIn(ids, id)} onRemove={() => remove(id)} />
              ))}
        </main>
      </div>
      <Toasts />
      <Tooltips />
    </>
  )
}

function takeKeyboardAfter(closedId: string): void {
  const next = readModel().gridViewSessionIds.find(id => id !== closedId)
  if (next && keyboardIsLost()) focusSessionInput(next)
}

/** Columns and rows. */
function getGridClass(count: number): string {
  if (count === 1) return '1x1'
  if (count === 2) return '2x1'
  return count === 5 || count === 6 ? '3x2' : '2x2'
}

/** The third of three has a row for itself. */
function placeIn(ids: readonly string[], id: string): CSSProperties {
  const order = ids.indexOf(id)
  return { order, gridColumn: ids.length === 3 && order === 2 ? 'span 2' : undefined }
}

/** Reads the sessions again when one is to be shown that was made after this window. */
function useUnknownSessions(ids: readonly string[]): void {
  const isLoaded = useWindow(model => model.sessionsRestored)
  useEffect(() => {
    if (!isLoaded || ids.every(id => findSession(readModel().workspaces, id))) return
    refreshWorkspacesFromStore().catch(error => console.error('Failed to read the sessions:', error))
  }, [isLoaded, ids])
}

interface CellProps {
  sessionId: string
  place: CSSProperties
  onRemove(): void
}

function Cell({ sessionId, place, onRemove }: CellProps) {
  const session = useWindow(model => findSession(model.workspaces, sessionId)?.session)
  const fontSize = useWindow(model => model.terminalFontSize)
  const settings = useWindow(model => model.settings)
  if (!session) {
    return (
      <section className={styles.missing} style={place}>
        Terminal not found
      </section>
    )
  }
  return (
    <section className={styles.cell} style={place} data-session-id={sessionId} aria-label={session.name}>
      <SplitTerminalHeader sessionId={sessionId} onRemove={onRemove} />
      <div className={styles.terminal}>
        <TerminalView
          id={sessionId}
          cwd={session.cwd}
          remoteHost={session.remote && remoteHostLabel(session.remote.host)}
          visible
          shouldFocusOnShow={() => false}
          fontSize={fontSize}
          fontFamily={settings.terminalFontFamily}
          shell={settings.defaultShell}
          keyboardSettings={settings.keyboard}
          hooksSettings={settings.hooks}
          fileLinksEnabled={settings.terminalFileLinks ?? true}
          linkSchemes={settings.terminalLinkSchemes}
        />
      </div>
    </section>
  )
}
