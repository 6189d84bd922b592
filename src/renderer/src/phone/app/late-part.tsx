import { Spinner } from '../../ui/measures'
import styles from './late-part.module.css'
import { Awaited } from './lazy-part'

/** In place of a part whose code comes on a slow line. */
export const LatePart = () => (
  <p className={styles.late} role="status">
    <Spinner label="" /> Loading…
    <Awaited />
  </p>
)
