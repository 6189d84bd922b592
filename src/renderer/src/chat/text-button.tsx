import type { ComponentProps } from 'react'
import styles from './text-button.module.css'

/** A button that reads as part of a sentence. */
export const TextButton = (props: ComponentProps<'button'>) => (
  <button type="button" className={styles.button} {...props} />
)
