/*
 * Lists the folder's last commits under a heading that can fold them away, and offers two ways
 * back to an older one. Restore and Reset both call handleReset, with isHard false or true, and
 * that asks the person before it changes anything. The commits come from the panel state, which
 * readFolder fills along with the status.
 */
import { Button } from '../../ui/button'
import styles from './git-panel.module.css'
import { handleReset } from './git-steps'
import { changePanel, usePanel } from './panel-state'

/** The last commits. All but the newest can be gone back to. */
export function History() {
  const commits = usePanel(panel => panel.commits)
  const isShown = usePanel(panel => panel.showsHistory)
  if (commits.length === 0) return null
  // The newest commit has index 0 and gets no buttons, so of 4 commits 3 can be gone back to.
  // handleReset takes that first one as the commit the person saw.
  return (
    <section className={styles.files} aria-label="History">
      <h3 className={styles.heading}>
        History ({commits.length})
        <Button
          kind="quiet"
          size="small"
          aria-expanded={isShown}
          onClick={() => changePanel({ showsHistory: !isShown })}
        >
          {isShown ? 'Hide' : 'Show'}
        </Button>
      </h3>
      {isShown &&
        commits.map(({ hash, message, author, date }, index) => (
          <div key={hash} className={styles.commit}>
            <div className="truncate" title={message}>
              {message}
            </div>
            <small>
              {author} • <code>{hash.slice(0, 7)}</code>
            </small>
            <small>{new Date(date).toLocaleString('ko-KR')}</small>
            {index > 0 && (
              <span className={styles.over}>
                <Button
                  size="small"
                  title="Soft reset (keep changes)"
                  onClick={() => handleReset(hash, false)}
                >
                  Restore
                </Button>
                <Button
                  size="small"
                  kind="danger"
                  title="Hard reset (delete changes)"
                  onClick={() => handleReset(hash, true)}
                >
                  Reset
                </Button>
              </span>
            )}
          </div>
        ))}
    </section>
  )
}
