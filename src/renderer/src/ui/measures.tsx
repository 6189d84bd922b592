import type { ComponentProps } from 'react'
import { classes } from './classes'
import styles from './measures.module.css'

interface ProgressProps {
  label: string
  /** From 0 to 1. */
  value: number
  /** A limit comes near. */
  isWarning?: boolean
  /** Where other things than a limit decide the colour. */
  color?: string
}

export const Progress = ({ label, value, isWarning, color }: ProgressProps) => (
  // biome-ignore lint/a11y/useSemanticElements: browsers draw a meter element in ways of their own
  <div
    role="meter"
    className={classes(styles.progress, isWarning && styles.warning)}
    aria-label={label}
    aria-valuenow={Math.round(value * 100)}
    aria-valuemin={0}
    aria-valuemax={100}
  >
    <i style={{ width: `${Math.min(Math.max(value, 0), 1) * 100}%`, background: color }} />
  </div>
)

/** Something is under way that has shown nothing for 200 ms. */
export const Spinner = ({ label = 'Loading' }: { label?: string }) =>
  label ? (
    <span className={styles.spinner} role="img" aria-label={label} />
  ) : (
    <span className={styles.spinner} aria-hidden />
  )

interface ChartProps {
  label: string
  /** From the oldest to the newest, each from 0 to 1. */
  values: readonly number[]
  height?: number
}

/** How something went over time. */
export function Chart({ label, values, height = 40 }: ChartProps) {
  const points = values.map((value, index) => `${index},${(1 - value) * height}`).join(' ')
  const last = Math.max(values.length - 1, 1)
  return (
    <svg
      role="img"
      aria-label={label}
      className={styles.chart}
      viewBox={`0 0 ${last} ${height}`}
      height={height}
      preserveAspectRatio="none"
    >
      <polygon points={`0,${height} ${points} ${last},${height}`} />
      <polyline points={points} />
    </svg>
  )
}

/** Rows of numbers. Cells with the class of `NUMBER` stand at the right; a row with `data-active` is chosen. */
export const Table = ({ className, ...props }: ComponentProps<'table'>) => (
  <table className={classes(styles.table, className)} {...props} />
)

export const NUMBER = styles.number!
