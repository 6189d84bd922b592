import { Component, type ReactNode } from 'react'
import styles from './sidebar.module.css'

interface RowBoundaryProps {
  /** What the row shows. When it changes, the row is tried again. */
  of: unknown
  children: ReactNode
}

/** Puts a sentence in place of a row that can't be drawn, which would otherwise take the whole page. */
export class RowBoundary extends Component<RowBoundaryProps, { of: unknown; hasFailed: boolean }> {
  override state = { of: this.props.of, hasFailed: false }

  static getDerivedStateFromProps({ of }: RowBoundaryProps, state: { of: unknown }) {
    return of === state.of ? null : { of, hasFailed: false }
  }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children
    return <p className={styles.failedRow}>This entry can’t be shown.</p>
  }
}
