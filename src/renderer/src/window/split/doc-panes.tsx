/*
 * Draws the document and plugin panes of the split, each laid over its share of the area by
 * paneInsets. The split layout gives the ids and their places, useDocPanes the content; an id
 * without content yet keeps an empty place.
 */
import { useWindow } from '../../model/model'
import { useDocPanes } from '../../model/split/doc-panes'
import { isDocPaneId } from '../../model/split/split-rules'
import { Boundary } from '../../ui/boundary'
import { laterPart } from '../../ui/later-part'
import styles from './doc-panes.module.css'
import { paneInsets } from './geometry'

const DocSplitPane = laterPart(() => import('../../files/documents/doc-split-pane'), 'DocSplitPane')
const PluginSplitPane = laterPart(() => import('../../plugins/plugin-split-pane'), 'PluginSplitPane')

/** The documents and panels beside the sessions, in an order that never changes: a frame that moved within the page would load anew. */
export function DocPanes() {
  const split = useWindow(model => model.splitLayout)
  const activeIndex = useWindow(model => model.activeSplitIndex)
  const panes = useDocPanes()
  const ids = split?.sessionIds ?? []
  // The filter returns a new array, so sorting it leaves the model's sessionIds as they are.
  return ids
    .filter(isDocPaneId)
    .sort()
    .map(id => {
      // The place comes from the split, not from the sorted list. With ids s, b, a, where a and b
      // are documents, a is rendered first but has index 2 of 3: the whole lower row.
      const index = ids.indexOf(id)
      const pane = panes[id]
      return (
        <div key={id} className={styles.place} style={{ ...paneInsets(ids.length, index) }}>
          <Boundary>
            {pane?.plugin && (
              <PluginSplitPane paneId={id} plugin={pane.plugin} isActive={index === activeIndex} />
            )}
            {pane && !pane.plugin && (
              <DocSplitPane paneId={id} pane={pane} isActive={index === activeIndex} />
            )}
          </Boundary>
        </div>
      )
    })
}
