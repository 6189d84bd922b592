/*
 * Draws one document as a pane of the split, with its path, a choice between drawn and source, and
 * a way out to the browser. What it shows comes from the pane in the model, and its controls
 * change the model by pane id instead of keeping state here. HtmlDocView fills the pane's guard
 * slot while a page is drawn, and the head asks through that slot before closing or switching.
 * Links followed in the page are asked about inside HtmlDocView, so onNavigate sets the path
 * directly.
 */
import { ChevronRight, ExternalLink, Globe } from 'lucide-react'
import { inOrder } from '../../chat/markdown/in-order'
import { FramePane } from '../../frames/frame-pane'
import { type DocPane, guardFor, setPath, setSource } from '../../model/split/doc-panes'
import { activatePane, removeFromSplit } from '../../model/split/split'
import { openChatFileOutside } from '../../session-chat/desktop-transport'
import { IconButton } from '../../ui/button'
import styles from './doc-split-pane.module.css'
import { HtmlDocView } from './html-doc-view'
import { SourceChoice } from './source-choice'
import { ZOOM_SCOPE } from './zoom'

interface DocSplitPaneProps {
  paneId: string
  pane: DocPane
  isActive: boolean
}

/** A document beside the sessions. */
export function DocSplitPane({ paneId, pane, isActive }: DocSplitPaneProps) {
  const { path, line, source, sessionId } = pane
  const leaveGuard = guardFor(paneId)
  // An empty slot means that nothing has to be asked, as when the source is shown, so the action
  // runs at once.
  const ask = (action: () => void, verb: 'close' | 'switch') =>
    leaveGuard.current ? leaveGuard.current(action, verb) : action()
  // `/home/me/docs/a.html` gives the name `a.html` and the folders `me` and `docs` before it.
  const segments = path.split('/').filter(Boolean)
  const name = segments.at(-1) ?? path
  return (
    <FramePane
      paneId={paneId}
      isActive={isActive}
      label={name}
      head={
        <>
          <nav className={styles.path} title={path}>
            {inOrder(segments.slice(-3, -1), folder => (
              <span className={styles.folder}>
                <span className="truncate">{folder}</span>
                <ChevronRight size={12} />
              </span>
            ))}
            <Globe size={14} />
            <span className="truncate">
              {name}
              {line !== undefined && `:${line}`}
            </span>
          </nav>
          <SourceChoice
            source={source}
            onChange={next => {
              // Going to the source takes the drawn page away with anything typed into it; the way
              // back has no such page to lose.
              if (next) ask(() => setSource(paneId, true), 'switch')
              else setSource(paneId, false)
            }}
          />
          <IconButton
            size="small"
            title="Open in browser"
            onClick={() => openChatFileOutside(path, sessionId)}
          >
            <ExternalLink size={14} />
          </IconButton>
        </>
      }
      onClose={() => ask(() => removeFromSplit([paneId]), 'close')}
      {...ZOOM_SCOPE}
    >
      <div className={styles.body}>
        <HtmlDocView
          path={path}
          line={line}
          source={source}
          onNavigate={next => setPath(paneId, next)}
          onFrameFocus={() => activatePane(paneId)}
          leaveGuard={leaveGuard}
        />
      </div>
    </FramePane>
  )
}
