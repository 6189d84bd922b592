import { openFileSearch } from '../../files/search/search-state'
import { readModel, useWindow } from '../../model/model'
import { viewedSessionId } from '../../model/on-screen'
import { focusSessionNow } from '../../model/session-view/input-focus'
import { activatePane, handleSplitReorder, removeFromSplit } from '../../model/split/split'
import { isDocPaneId, sessionPaneIds } from '../../model/split/split-rules'
import { openSourceControl } from '../../source-control/panel/panel-state'
import { useOnePress } from '../../ui/one-press'
import { paneInsets } from './geometry'
import styles from './split-grid.module.css'
import { SplitTerminalHeader } from './split-terminal-header'

/** The headers of the panes and the lines between them. The sessions themselves lie behind. */
export function SplitGrid({ wide }: { wide: boolean }) {
  const split = useWindow(model => model.splitLayout)
  const activeIndex = useWindow(model => model.activeSplitIndex)
  // The next pane's button moves under the pointer.
  const onePress = useOnePress<HTMLDivElement>()
  if (!split) return null
  const ids = split.sessionIds
  return (
    <div className={styles.grid} {...onePress}>
      {ids.map((id, index) => (
        <div key={id} className={styles.cell} style={{ ...paneInsets(ids.length, index) }}>
          {!isDocPaneId(id) && (
            <>
              <SplitTerminalHeader
                sessionId={id}
                isActive={index === activeIndex}
                wide={wide}
                onRemove={() => removeFromSplit([id])}
                onOpenFullscreen={() => window.api.openFullscreenTerminal(sessionPaneIds(ids), id)}
                onOpenSearch={openFileSearch}
                onOpenGit={openSourceControl}
                hasSettings
                onPaneClick={() => turnTo(id)}
                onReorder={fromId => handleSplitReorder(fromId, id)}
              />
              <div data-terminal-slot={id} />
            </>
          )}
        </div>
      ))}
      {ids.length > 1 && <i className={styles.vertical} data-to-centre={ids.length === 3} />}
      {ids.length > 2 && <i className={styles.horizontal} />}
    </div>
  )
}

/** At once: what the press opened gives the keyboard back to where it was. */
function turnTo(sessionId: string): void {
  activatePane(sessionId)
  // The press may have taken the pane away.
  if (viewedSessionId(readModel()) === sessionId) focusSessionNow(sessionId)
}
