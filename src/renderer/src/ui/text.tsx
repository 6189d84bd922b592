/*
 * Lays out running text, code and the changed lines of a file. The parts keep no state and show
 * what they are given; the totals above changed lines are counted from those same lines on each
 * render.
 */
import { FileCode } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { classes } from './classes'
import styles from './text.module.css'

/** Running text: an agent's answer, a page of help. */
export const Prose = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={classes(styles.prose, className)} {...props} />
)

interface CodeBlockProps {
  /** Stands in its corner: a button that copies it. */
  action?: ReactNode
  children: ReactNode
}

export const CodeBlock = ({ action, children }: CodeBlockProps) => (
  <div className={styles.code}>
    <pre>{children}</pre>
    {action && <span className={styles.action}>{action}</span>}
  </div>
)

interface ChangedLine {
  kind: 'same' | 'added' | 'removed'
  /**
   * Forms the React key together with `kind`, so a number may occur once per kind: a removed 12
   * and an added 12 can stand together, two added 12s can't.
   */
  number: number
  /** Changed words stand in `mark` elements. */
  text: ReactNode
}

/** What changed in a file. */
export function ChangedLines({ path, lines }: { path: string; lines: readonly ChangedLine[] }) {
  // Two added lines, one removed and five that stayed the same give +2 and −1.
  const count = (kind: ChangedLine['kind']) => lines.filter(line => line.kind === kind).length
  return (
    <figure className={styles.changes}>
      <figcaption className={styles.head}>
        <FileCode size={14} />
        <span className="truncate">{path}</span>
        <span className={styles.added}>+{count('added')}</span>
        <span className={styles.removed}>−{count('removed')}</span>
      </figcaption>
      {lines.map(({ kind, number, text }) => (
        <div key={`${kind} ${number}`} className={styles.line} data-kind={kind}>
          <span>{number}</span>
          <span>{{ same: '', added: '+', removed: '−' }[kind]}</span>
          <span>{text}</span>
        </div>
      ))}
    </figure>
  )
}
