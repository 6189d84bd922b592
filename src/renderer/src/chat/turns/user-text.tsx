/*
 * Draws what a person wrote as a bubble, with attached files shown as thumbnails or chips where
 * their paths stood. The text is folded first and split into strings and attachment references
 * second, so while a long message is folded just the files in its head are drawn. Neighbouring
 * references share a row, and the drawable pictures among the shown pieces form one gallery. A
 * thumbnail opens that whole gallery at its own index through the chat's actions. Where paths
 * can't be opened, or a picture fails to load, the chip stands instead.
 */
import { FileText, Image } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import {
  ATTACHMENT_IMAGE_REF,
  type AttachmentReference,
  splitAppAttachments,
} from '../../../../shared/conversation/file-mentions'
import { foldUserMessage } from '../../../../shared/conversation/folded-message'
import { classes } from '../../ui/classes'
import { Chip } from '../../ui/marks/labels'
import { useKeptFold } from '../activity/kept-folds'
import { type ChatImage, useChatActions } from '../markdown/chat-actions'
import { foldAbove } from '../markdown/fold-above'
import { inOrder } from '../markdown/in-order'
import { LinkedText, openModeOf } from '../markdown/links'
import { useChatImage } from '../pictures/use-chat-image'
import { TextButton } from '../text-button'
import styles from './turns.module.css'

/** Which attached pictures browsers draw, and as what. */
const DRAWN_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
}

/** A person's words in their bubble. A long message shows its beginning first. */
export function UserText({ text, children }: { text: string; children?: React.ReactNode }) {
  // A falsy result means that the message is shown whole and gets no button. Otherwise `head`
  // stands in for the text until the fold is opened, and a `hiddenLines` of 0 leads to the wording
  // without a count.
  const folded = useMemo(() => foldUserMessage(text), [text])
  const [isOpen, toggle] = useKeptFold()
  return (
    <div className={styles.bubble}>
      {children}
      <UserWords text={folded && !isOpen ? folded.head : text} />
      {folded && (
        <div className={styles.fold}>
          <TextButton
            aria-expanded={isOpen}
            onClick={event => (isOpen ? foldAbove(event.currentTarget, toggle) : toggle())}
          >
            {isOpen && 'Show less'}
            {!isOpen && (folded.hiddenLines > 0 ? `… +${folded.hiddenLines} lines` : 'Show full message')}
          </TextButton>
        </div>
      )}
    </div>
  )
}

/** The words themselves, and in place of their paths the files that came with them. */
export function UserWords({ text }: { text: string }) {
  const pieces = useMemo(() => splitAppAttachments(text), [text])
  // Files that aren't drawable drop out here, so an index in the gallery counts pictures and not
  // attachments. A png, a pdf and a jpg make a gallery of two, in which the jpg has index 1.
  const gallery = pieces.flatMap(piece => (typeof piece === 'string' ? [] : (drawnImage(piece) ?? [])))
  return inOrder(groupsOf(pieces), group =>
    typeof group === 'string' ? (
      <LinkedText text={group} />
    ) : (
      <div className={styles.files}>
        {inOrder(group, file => (
          <Attachment attachment={file} gallery={gallery} />
        ))}
      </div>
    ),
  )
}

/** Files that follow each other stand in one row. */
function groupsOf(pieces: readonly (string | AttachmentReference)[]): (string | AttachmentReference[])[] {
  // Order is kept, and a string between two files ends the row: ['a', f1, f2, 'b', f3] becomes
  // ['a', [f1, f2], 'b', [f3]].
  const groups: (string | AttachmentReference[])[] = []
  for (const piece of pieces) {
    // Undefined for the first piece, which `Array.isArray` turns down, so a leading file opens a
    // row of its own.
    const last = groups.at(-1)
    if (typeof piece === 'string') groups.push(piece)
    else if (Array.isArray(last)) last.push(piece)
    else groups.push([piece])
  }
  return groups
}

/**
 * Null for a file that isn't marked as an image or whose extension isn't in the table.
 * `Object.hasOwn` keeps inherited names such as "constructor" from passing as an extension, and it
 * is what makes the `!` on the lookup hold.
 */
function drawnImage({ path, extension, image }: AttachmentReference): ChatImage | null {
  if (!image || !Object.hasOwn(DRAWN_TYPES, extension)) return null
  return { ref: ATTACHMENT_IMAGE_REF + path, media_type: DRAWN_TYPES[extension]! }
}

interface AttachmentProps {
  attachment: AttachmentReference
  gallery: readonly ChatImage[]
}

/** A file that came with the message: its picture, or its name. */
function Attachment({ attachment, gallery }: AttachmentProps) {
  const actions = useChatActions()
  // Matched by ref, because the gallery's entries are new objects and not the attachments
  // themselves. A file that is named twice in the message opens at its first entry, and one that
  // can't be drawn gives -1.
  const index = gallery.findIndex(({ ref }) => ref === ATTACHMENT_IMAGE_REF + attachment.path)
  const chip = <AttachmentChip attachment={attachment} />
  // Leaving here means that the thumbnail isn't mounted and its picture isn't asked for. Outside a
  // provider the actions are missing, which counts as not being able to open paths.
  if (!actions?.canOpenPaths || index < 0) return chip
  return (
    <AttachmentThumb
      image={gallery[index]!}
      fallback={chip}
      onOpen={() => actions.openGallery(gallery, index)}
    />
  )
}

interface AttachmentThumbProps {
  image: ChatImage
  fallback: React.ReactNode
  onOpen(): void
}

function AttachmentThumb({ image, fallback, onOpen }: AttachmentThumbProps) {
  const place = useRef<HTMLDivElement>(null)
  // The div with this ref is rendered with or without a source, so the hook has an element to go
  // by before the picture is there.
  const source = useChatImage(image.ref, place)
  // Set when the browser can't load or decode the source. It isn't taken back while this thumbnail
  // stays mounted, so the chip then remains.
  const [isBroken, setIsBroken] = useState(false)
  const isDrawn = source && !isBroken
  return (
    <div ref={place} className={classes(styles.picture, !isDrawn && styles.isUndrawn)}>
      {isDrawn ? (
        <button type="button" className={styles.attached} title="Open image" onClick={onOpen}>
          <img
            src={source}
            alt=""
            aria-label="Attached image"
            draggable={false}
            onError={() => setIsBroken(true)}
          />
        </button>
      ) : (
        fallback
      )}
    </div>
  )
}

function AttachmentChip({ attachment: { path, extension, image } }: { attachment: AttachmentReference }) {
  const actions = useChatActions()
  const Icon = image ? Image : FileText
  // Trimmed for files without an extension: "png" gives "Attached image png", and an empty one
  // "Attached file" without a space at its end.
  const words = `${image ? 'Attached image' : 'Attached file'} ${extension}`.trim()
  return (
    <>
      {actions?.canOpenPaths ? (
        <Chip
          icon={<Icon size={12} />}
          title={actions.openTitle(path)}
          onClick={event => actions.openPath(path, openModeOf(event))}
        >
          {words}
        </Chip>
      ) : (
        <Chip icon={<Icon size={12} />} title={path}>
          {words}
        </Chip>
      )}
    </>
  )
}
