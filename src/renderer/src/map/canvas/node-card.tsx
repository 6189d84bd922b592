/*
 * Draws the card for one session on the map: its status and name, an optional line of text, the
 * sessions above it, and the presses that act on it. It holds no state; what varies arrives in the
 * model, while the hints are fixed when the module loads.
 */
import { BoardAgentMark } from '../../session-parts/agent-mark'
import type { BoardCardModel } from '../../session-parts/card-model'
import { BoardStatusIcon } from '../../session-parts/marks/board-status-icon'
import { PEEK_KEYS } from '../../session-parts/peek/press-action'
import { RemoteHostMark } from '../../session-parts/remote-host-mark'
import { BESIDE_CLICK, GO_CLICK } from '../keys'
import styles from './node-card.module.css'

export interface MapCardModel extends BoardCardModel {
  /** The names of the sessions above it, the nearest first. */
  path: readonly string[]
}

/**
 * The first text of a pair is also the React key of its row, so no two may be the same.
 */
const HINTS = [
  ['Click', 'Open beside the map'],
  [`${GO_CLICK} · Enter`, 'Go to session'],
  [BESIDE_CLICK, 'Open side by side'],
  ['Double-click', 'Center the map here'],
  [PEEK_KEYS, 'Open beside the map, too'],
] as const

/** More about the session under the pointer. */
export function MapNodeCard({ model }: { model: MapCardModel }) {
  // `path` is joined as it comes: ['B', 'A'] reads B › A. An empty one joins to an empty string,
  // which is falsy, so the fallback text shows.
  const { id, name, state, line, lineKind, path, ago, agent, templateId, remoteHost, remoteCwd } = model
  return (
    <>
      <div className={styles.head}>
        <BoardStatusIcon state={state} />
        <span className="truncate">{name}</span>
        {remoteHost && <RemoteHostMark compact host={remoteHost} sessionId={id} cwd={remoteCwd} />}
      </div>
      {line && (
        <p className={styles.line} data-kind={lineKind}>
          {line}
        </p>
      )}
      <div className={styles.where}>
        <span className="truncate">{path.join(' › ') || 'Not under another session'}</span>
        {ago && <span className={styles.ago}>· {ago}</span>}
        <span className={styles.agent}>
          <BoardAgentMark agent={agent} templateId={templateId} />
        </span>
      </div>
      <dl className={styles.hints}>
        {HINTS.map(([press, effect]) => (
          <div key={press}>
            <dt>{press}</dt>
            <dd>{effect}</dd>
          </div>
        ))}
      </dl>
    </>
  )
}
