/*
 * Shows one picture of a list in a dialog, with buttons and arrow keys to go round the list, a
 * switch between fitted and actual size, copying and downloading. The index picks the picture,
 * useChatImage turns its ref into a source, and that source decides what the stage shows and
 * whether copy and download work. Copying redraws the picture as PNG first, whatever its own
 * format is.
 */
import { ChevronLeft, ChevronRight, Copy, Download, Maximize, Minimize, X } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, useState } from 'react'
import { IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { Dialog } from '../../ui/layers/dialog'
import type { ChatImage } from '../markdown/chat-actions'
import styles from './pictures.module.css'
import { useChatImage } from './use-chat-image'

/**
 * Only for the name of a download; a type that is not listed here gets "png".
 */
const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
}

interface ImageLightboxProps {
  images: readonly ChatImage[]
  /**
   * Counts from 0 and is read once, at the first render; later changes of it do not move the
   * viewer.
   */
  start: number
  onClose(): void
}

/** Pictures in full size, one after another. */
export function ImageLightbox({ images, start, onClose }: ImageLightboxProps) {
  const [index, setIndex] = useState(start)
  const [isActual, setIsActual] = useState(false)
  const [note, setNote] = useState<string | null>(null)
  // Holds only while the list is not empty and the index lies within it. The step function keeps
  // it there as long as the list does not shrink.
  const image = images[index]!
  const source = useChatImage(image.ref)
  const isSeveral = images.length > 1

  const step = (by: number) => {
    // Adding the length keeps the remainder from being negative: of three pictures, going back
    // from 0 gives (0 - 1 + 3) % 3 = 2, and going on from 2 gives 4 % 3 ... that is, (2 + 1 + 3) %
    // 3 = 0.
    setIndex((index + by + images.length) % images.length)
    setIsActual(false)
    // The note spoke of the picture that is left now.
    setNote(null)
  }
  const handleKey = (event: KeyboardEvent) => {
    // Any other key finds nothing here and keeps its usual effect, as the arrows do when there is
    // just one picture.
    const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!by || !isSeveral) return
    event.preventDefault()
    step(by)
  }
  const copy = async () => {
    if (source) setNote((await copyPicture(source)) ? 'Copied' : 'Could not copy the image')
  }
  const closeBeside = ({ target }: MouseEvent) => {
    // Closest also looks at the ancestors, so a press on the icon in a button counts as the
    // button. In actual size the stage carries data-scrolls, and a press on its empty part does
    // not close the viewer.
    if (target instanceof Element && !target.closest('header, img, button, [data-scrolls]')) onClose()
  }
  return (
    <Dialog label="Image" className={styles.viewer} onDismiss={onClose}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: takes the keys of the whole viewer */}
      <div style={{ display: 'contents' }} onKeyDown={handleKey} onClick={closeBeside}>
        <header className={styles.bar}>
          <span className={styles.place}>{isSeveral && `${index + 1} / ${images.length}`}</span>
          {note && (
            <span className={styles.note} role="status">
              {note}
            </span>
          )}
          <IconButton
            title={isActual ? 'Fit to window' : 'Actual size'}
            onClick={() => setIsActual(!isActual)}
          >
            {isActual ? <Minimize size={16} /> : <Maximize size={16} />}
          </IconButton>
          <IconButton title="Copy image" disabled={!source} onClick={copy}>
            <Copy size={16} />
          </IconButton>
          <a
            className={styles.download}
            title="Download"
            aria-label="Download"
            aria-disabled={source ? undefined : true}
            href={source ?? undefined}
            download={`image-${index + 1}.${EXTENSIONS[image.media_type] ?? 'png'}`}
          >
            <Download size={16} />
          </a>
          <IconButton title="Close (Esc)" aria-label="Close" data-autofocus onClick={onClose}>
            <X size={16} />
          </IconButton>
        </header>
        <div
          className={classes(styles.stage, isActual && styles.isActual)}
          data-scrolls={isActual || undefined}
        >
          {source && (
            // biome-ignore lint/a11y/useKeyWithClickEvents: a button of the bar does the same
            // biome-ignore lint/a11y/noStaticElementInteractions: likewise
            <img src={source} alt="" draggable={false} onClick={() => setIsActual(!isActual)} />
          )}
          {source === undefined && 'Loading…'}
          {source === null && 'Image not found'}
        </div>
        {isSeveral && (
          <>
            <IconButton className={styles.step} title="Previous image" onClick={() => step(-1)}>
              <ChevronLeft size={16} />
            </IconButton>
            <IconButton
              className={`${styles.step} ${styles.next}`}
              title="Next image"
              onClick={() => step(1)}
            >
              <ChevronRight size={16} />
            </IconButton>
          </>
        )}
      </div>
    </Dialog>
  )
}

/**
 * The clipboard item receives a promise of the PNG, not the finished one, so that write is called
 * before any waiting. If the conversion fails, write rejects as well, and the catch turns both
 * cases into false.
 */
async function copyPicture(source: string): Promise<boolean> {
  try {
    // Within the press, for some browsers refuse it later.
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': pngBlob(source) })])
    return true
  } catch (error) {
    console.warn('[chat] Could not copy a picture:', error)
    return false
  }
}

/** The clipboard takes pictures of this one kind only. */
async function pngBlob(source: string): Promise<Blob> {
  const picture = new Image()
  picture.src = source
  // The natural width and height are read below, and they are 0 until the picture has loaded.
  await picture.decode()
  const canvas = document.createElement('canvas')
  canvas.width = picture.naturalWidth
  canvas.height = picture.naturalHeight
  canvas.getContext('2d')!.drawImage(picture, 0, 0)
  // The callback of toBlob gets null when no blob could be made; that becomes a rejection, which
  // ends in copyPicture.
  return new Promise((resolve, reject) =>
    canvas.toBlob(blob => (blob ? resolve(blob) : reject(new Error('It is too large'))), 'image/png'),
  )
}
