import { Component, type ReactNode } from 'react'
import styles from './boundary.module.css'
import { showToast } from './notices/toast'
import { EmptyPlace } from './places'

interface BoundaryProps {
  /** When it changes, the part is tried again. */
  of?: unknown
  /** Stands in its place. Without it there is nothing, and a notice says so. */
  instead?: ReactNode
  children: ReactNode
}

/** Around a part of the page that may fail to be drawn, which would otherwise take all of the page with it. */
export class Boundary extends Component<BoundaryProps, { of: unknown; hasFailed: boolean }> {
  override state = { of: this.props.of, hasFailed: false }

  static getDerivedStateFromProps({ of }: BoundaryProps, state: { of: unknown }) {
    return of === state.of ? null : { of, hasFailed: false }
  }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override componentDidCatch(error: Error) {
    if (this.props.instead) return
    showToast({ tone: 'failed', text: `A part of this window can’t be shown: ${error.message}` })
  }

  override render() {
    return this.state.hasFailed ? this.props.instead : this.props.children
  }
}

/** In place of something large. */
export const FailedPlace = ({ title, children }: { title: string; children?: ReactNode }) => (
  <div className={styles.place}>
    <EmptyPlace title={title} text="Something in it went wrong.">
      {children}
    </EmptyPlace>
  </div>
)
