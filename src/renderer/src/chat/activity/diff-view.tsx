/*
 * Draws the lines of a diff with a column of signs, cutting long ones off after a fixed number and
 * telling how many are left out.
 */
import { inOrder } from '../markdown/in-order'
import type { DiffLine } from './changes'
import styles from './work.module.css'

const DIFF_LINES_SHOWN = 400

const SIGNS = { same: ' ', add: '+', del: '−' }

export function DiffView({ lines }: { lines: readonly DiffLine[] }) {
  // Zero or less when all lines fit; 450 lines leave 50.
  const hidden = lines.length - DIFF_LINES_SHOWN
  return (
    <>
      <div className={styles.diff}>
        <div>
          {inOrder(lines.slice(0, DIFF_LINES_SHOWN), ({ kind, text }) => (
            <div className={styles.line} data-kind={kind}>
              <span>{SIGNS[kind]}</span>
              <span>{text || ' '}</span>
            </div>
          ))}
        </div>
      </div>
      {hidden > 0 && <p className={styles.cut}>… {hidden} more lines</p>}
    </>
  )
}
