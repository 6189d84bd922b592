import { ChevronRight, ExternalLink, Globe, X } from 'lucide-react'
import { type DocPane, guardFor, setPath, setSource } from '../../model/split/doc-panes'
import { activatePane, removeFromSplit } from '../../model/split/split'
import { openChatFileOutside } from '../../session-chat/desktop-transport'
import { IconButton } from '../../ui/button'
import { Segments } from '../../ui/choices'
import styles from './doc-split-pane.module.css'
import { HtmlDocView } from './html-doc-view'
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
  const activate = () => activatePane(paneId)
  const ask = (action: () => void, verb: 'close' | 'switch') =>
    leaveGuard.current ? leaveGuard.current(action, verb) : action()
  const segments = path.split('/').filter(Boolean)
  return (
    <section
      className={styles.pane}
      aria-label={segments.at(-1)}
      tabIndex={-1}
      data-doc-pane={paneId}
      onMouseDownCapture={activate}
      onFocus={activate}
      {...ZOOM_SCOPE}
    >
      <header className={styles.header} data-active={isActive}>
        <nav className={styles.path} title={path}>
          {segments.slice(-3, -1).map(folder => (
            <span key={folder} className={styles.folder}>
              <span className="truncate">{folder}</span>
              <ChevronRight size={12} />
            </span>
          ))}
          <Globe size={14} />
          <span className="truncate">
            {segments.at(-1) ?? path}
            {line !== undefined && `:${line}`}
          </span>
        </nav>
        <Segments
          label="Preview or source"
          choices={[
            { value: 'preview', label: 'Preview' },
            { value: 'source', label: 'Source' },
          ]}
          value={source ? 'source' : 'preview'}
          onChange={value => {
            if (value === 'source') ask(() => setSource(paneId, true), 'switch')
            else setSource(paneId, false)
          }}
        />
        <IconButton size="small" title="Open in browser" onClick={() => openChatFileOutside(path, sessionId)}>
          <ExternalLink size={14} />
        </IconButton>
        <IconButton
          size="small"
          title="Remove from split"
          onClick={() => ask(() => removeFromSplit([paneId]), 'close')}
        >
          <X size={14} />
        </IconButton>
      </header>
      <div className={styles.body}>
        <HtmlDocView
          path={path}
          line={line}
          source={source}
          onNavigate={next => setPath(paneId, next)}
          onFrameFocus={activate}
          leaveGuard={leaveGuard}
        />
      </div>
    </section>
  )
}
