/*
 * Edits the quick replies as rows that may be blank or repeated, and passes on only what would be
 * stored. Rows are local state, built from the props; an edit changes them first, then their
 * stored form is compared with the last known one, and onChange runs only if they differ. The same
 * key tells a change from elsewhere, which rebuilds the rows, from one's own change coming back,
 * which leaves them alone.
 */
import { Plus, Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'
import type { QuickReplyColor } from '../../../../shared/conversation/preferences'
import { Button, IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { FieldNote, TextField } from '../../ui/field'
import { Chip } from '../../ui/marks/labels'
import { useOnePress } from '../../ui/one-press'
import { withMoved } from '../../ui/rows/place'
import { ReorderGrip, ReorderList } from '../../ui/rows/reorder-list'
import { ColorDot } from './color-dot'
import styles from './quick-reply-editor.module.css'
import {
  isFull,
  isRepeat,
  newRow,
  type ReplyRow,
  type SavedReplies,
  savedKey,
  toRows,
  toSaved,
} from './saved-replies'

interface QuickReplyEditorProps extends SavedReplies {
  /** Only when something else would be stored. */
  onChange(saved: SavedReplies): void
}

/** The replies over the message box, in their order. */
export function QuickReplyEditor({ replies, colors, onChange }: QuickReplyEditorProps) {
  const given = savedKey({ replies, colors })
  const [rows, setRows] = useState(() => toRows({ replies, colors }))
  /** The last that was given or told. What comes back is one's own words: the rows stay as they were typed. */
  const known = useRef(given)
  // Runs during render, so rows that are out of date never reach the screen. The ref is set first;
  // otherwise the next render would find the same difference and go on for ever.
  if (given !== known.current) {
    known.current = given
    setRows(toRows({ replies, colors }))
  }
  // The id of a row, not its place, so it follows the row when that moves. One value means at most
  // one is open.
  const [openColor, setOpenColor] = useState<string | null>(null)
  // Once a reply is deleted, the next one comes under the pointer.
  const { ref: list, ...onePress } = useOnePress<HTMLDivElement>()
  const change = (next: readonly ReplyRow[]) => {
    setRows([...next])
    const saved = toSaved(next)
    // Adding an empty row or typing a blank after a word changes the rows but not what is stored,
    // so it ends here.
    if (savedKey(saved) === known.current) return
    // Has to come before onChange: the props that come back then match, and the rows keep their
    // ids, blanks and focus.
    known.current = savedKey(saved)
    onChange(saved)
  }
  const edit = (id: string, part: Partial<ReplyRow>) =>
    change(rows.map(row => (row.id === id ? { ...row, ...part } : row)))
  // Waits with a timeout because the rows that were just set aren't in the page yet.
  const focusAfter = (selector: string, index: number) =>
    setTimeout(() => {
      const found = [...list.current!.querySelectorAll<HTMLElement>(selector)]
      // Deleting the last of three gives index 2 with two buttons left, so min(2, 1) takes the new
      // last one. With none left, found[-1] is undefined and the add button gets the focus.
      const next = found[Math.min(index, found.length - 1)] ?? list.current!.querySelector('[data-add]')
      ;(next as HTMLElement).focus()
    })
  const remove = (index: number) => {
    change(rows.toSpliced(index, 1))
    focusAfter('[aria-label="Delete reply"]', index)
  }
  const step = (index: number, by: number) => {
    // Past either end there is no row, so the first can't go up nor the last down.
    if (rows[index + by]) change(withMoved(rows, index, index + by))
  }
  return (
    <div ref={list} className={styles.editor} {...onePress}>
      <ReorderList items={rows} onReorder={change}>
        {row => {
          const index = rows.indexOf(row)
          const isRepeated = isRepeat(rows, index)
          return (
            <div className={styles.row}>
              <ReorderGrip
                title="Drag to reorder (↑ / ↓ on the keyboard)"
                label={`Move reply ${index + 1} of ${rows.length} — drag, or press ↑ / ↓`}
                onStep={by => step(index, by)}
              />
              <ColorDot
                label={row.text.trim() || `reply ${index + 1}`}
                color={row.color}
                isRepeat={isRepeated}
                isOpen={openColor === row.id}
                onToggle={isOpen => setOpenColor(isOpen ? row.id : null)}
                onPick={(color: QuickReplyColor | null) => edit(row.id, { color })}
              />
              <span className={styles.field}>
                <TextField
                  size="small"
                  className={classes(isRepeated && styles.repeated)}
                  placeholder="Reply"
                  aria-label={`Reply ${index + 1}`}
                  title={isRepeated ? 'Same as a reply above: saved once' : undefined}
                  value={row.text}
                  onChange={event => edit(row.id, { text: event.target.value })}
                />
                {isRepeated && <Chip>Repeat</Chip>}
              </span>
              <IconButton title="Delete reply" onClick={() => remove(index)}>
                <Trash2 size={14} />
              </IconButton>
            </div>
          )
        }}
      </ReorderList>
      <div className={styles.foot}>
        <Button
          size="small"
          icon={<Plus size={14} />}
          data-add
          disabled={isFull(rows)}
          title={isFull(rows) ? 'Up to 8 replies' : undefined}
          onClick={() => {
            change([...rows, newRow()])
            // Here rows is still the list from before the click: with 3 rows, index 3 is the field
            // of the new fourth.
            focusAfter('input', rows.length)
          }}
        >
          Add reply
        </Button>
        <FieldNote>Up to 8. Empty rows and repeats are not saved.</FieldNote>
      </div>
    </div>
  )
}
