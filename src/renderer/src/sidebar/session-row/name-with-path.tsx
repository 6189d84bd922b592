import { splitMiddleName } from '../../../../shared/text/graphemes'
import { classes } from '../../ui/classes'
import styles from './tree-parts.module.css'

const NAME_TAIL_CHARS = 12
const NAME_HEAD_MIN_CHARS = 5
const NAME_HEAD_KEEP_WHOLE_CHARS = 8
const PATH_LABEL_MIN_CH = 16

interface NameWithPathProps {
  name: string
  path: string
  fontSize: number
}

/**
 * A name and, where there is room, its folder on one line. The middle of the name gives way before its end, the
 * start of the path before its last folder; a path that finds no room wraps out of sight.
 */
export function NameWithPath({ name, path, fontSize }: NameWithPathProps) {
  const { head, tail, headCount } = splitMiddleName(name, NAME_TAIL_CHARS)
  const keepsWhole = headCount <= NAME_HEAD_KEEP_WHOLE_CHARS
  const headStyle = keepsWhole ? { flexShrink: 0 } : { minWidth: `${NAME_HEAD_MIN_CHARS}ch` }
  return (
    <span
      className={styles.nameWithPath}
      style={{ height: Math.round(fontSize * 1.5), fontSize }}
      title={`${name}\n${path}`}
    >
      <span className={styles.splitName}>
        <span className={styles.head} style={headStyle}>
          {head}
        </span>
        <span className={classes(styles.tail, keepsWhole && styles.marked)}>
          <bdi>{tail}</bdi>
        </span>
      </span>
      <span className={styles.path} style={{ flexBasis: `${pathWidth(path)}ch` }}>
        <bdi>{path}</bdi>
      </span>
    </span>
  )
}

/** In characters: enough for the last folder. */
export function pathWidth(path: string): number {
  const folder = path.split(/[/\\]/).findLast(Boolean) ?? path
  return Math.min(folder.length + 2, PATH_LABEL_MIN_CH)
}
