/*
 * Puts an alert where a stopped page was: its text follows from the reason, and its button only
 * calls back to the host.
 */
import { Button } from '../button'
import { EmptyPlace } from '../places'
import styles from './stopped-page.module.css'

const REASONS = {
  thief: 'It took the keyboard while you were busy elsewhere.',
  flood: 'It told the window more than that can follow.',
  frames: 'It made more frames inside itself than the window can follow.',
}
/**
 * Follows the keys above, so no reason can lack its text.
 */
export type StopReason = keyof typeof REASONS

/** In place of a page from others that harmed what is around it. */
export const StoppedPage = ({ reason, onShowAgain }: { reason: StopReason; onShowAgain(): void }) => (
  <div className={styles.stopped} role="alert">
    <EmptyPlace title="This page was stopped" text={REASONS[reason]}>
      <Button onClick={onShowAgain}>Show It Again</Button>
    </EmptyPlace>
  </div>
)
