/*
 * Draws a button whose other props are spread after `type="button"`, so a caller can make it a
 * submit button; `className` is added to the base class.
 */
import type { ComponentProps } from 'react'

interface PearlButtonProps extends ComponentProps<'button'> {
  spark?: boolean
}

/** The one main act. */
export const PearlButton = ({ spark, className = '', children, ...props }: PearlButtonProps) => (
  <button type="button" className={`twk-pearl ${className}`} {...props}>
    <span className="twk-pearl-wrap">
      <span className="twk-pearl-label">
        {spark && <span className="twk-pearl-spark" aria-hidden />}
        {children}
      </span>
    </span>
  </button>
)
