/*
 * Draws the outcome of a run as one word, its tone handed to the stylesheet as data-tone.
 */
import type { AutocronRun } from '../../../../shared/schedule/jobs'
import styles from './autocron.module.css'
import { runOutcome } from './words'

export function RunStatus({ run }: { run: AutocronRun | null }) {
  const { word, tone } = runOutcome(run)
  return (
    <span className={styles.outcome} data-tone={tone}>
      {word}
    </span>
  )
}
