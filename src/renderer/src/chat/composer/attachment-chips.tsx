/*
 * Draws a message's files as chips that show how far each one is. The list belongs to the caller:
 * a press on Remove only hands over the id, and the chip goes when a shorter list comes in.
 */
import { File, TriangleAlert, X } from 'lucide-react'
import { IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { Spinner } from '../../ui/measures'
import styles from './attachment-chips.module.css'
import type { Attachment } from './attachments'

interface AttachmentChipsProps {
  attachments: readonly Attachment[]
  onRemove(id: number): void
}

/** The files that go with the message. */
export const AttachmentChips = ({ attachments, onRemove }: AttachmentChipsProps) => (
  <fieldset className={styles.chips} aria-label="Attached files">
    {attachments.map(attachment => {
      const { id, name, state, path, error } = attachment
      // The tooltip takes the first there is: the error, then the path, then the name. Preventing
      // mousedown leaves the focus where it was.
      return (
        <span
          key={id}
          className={classes(styles.chip, state === 'error' && styles.failed)}
          title={error ?? path ?? name}
        >
          <Mark attachment={attachment} />
          <span className="truncate">{name}</span>
          <IconButton
            size="tiny"
            title="Remove"
            aria-label={`Remove ${name}`}
            onMouseDown={event => event.preventDefault()}
            onClick={() => onRemove(id)}
          >
            <X size={12} />
          </IconButton>
        </span>
      )
    })}
  </fieldset>
)

function Mark({ attachment: { state, previewUrl } }: { attachment: Attachment }) {
  // The state is asked before the preview, so a picture that failed shows the warning and not
  // itself.
  if (state === 'attaching') return <Spinner label="Attaching" />
  if (state === 'error') return <TriangleAlert size={14} role="img" aria-label="Failed" />
  if (!previewUrl) return <File size={14} />
  return <img src={previewUrl} alt="" className={styles.preview} />
}
