/*
 * Draws the pictures of a message as a row of small buttons, each of which opens the gallery at
 * its own place in the list. Every thumb fetches its own source through useChatImage and shows a
 * spinner until the answer is known.
 */
import { Image } from 'lucide-react'
import { useRef } from 'react'
import { Chip } from '../../ui/marks/labels'
import { Spinner } from '../../ui/measures'
import { type ChatImage, useChatActions } from '../markdown/chat-actions'
import styles from './pictures.module.css'
import { useChatImage } from './use-chat-image'

interface ChatImageStripProps {
  images: readonly ChatImage[]
  label: string
}

/** Small pictures in a row; pressed, one of them fills the window. */
export function ChatImageStrip({ images, label }: ChatImageStripProps) {
  const actions = useChatActions()
  if (images.length === 0) return null
  // Without chat actions there is no session to load from and no gallery to open, so only the
  // number of pictures is told.
  if (!actions) {
    return <Chip icon={<Image size={12} />}>{images.length === 1 ? 'Image' : `${images.length} images`}</Chip>
  }
  return (
    <fieldset className={styles.strip} aria-label={label}>
      {images.map((image, index) => (
        <ChatThumb key={image.ref} image={image} onOpen={() => actions.openGallery(images, index)} />
      ))}
    </fieldset>
  )
}

function ChatThumb({ image, onOpen }: { image: ChatImage; onOpen(): void }) {
  // Handed to the hook, which then starts loading only when this button comes into sight.
  const place = useRef<HTMLButtonElement>(null)
  const source = useChatImage(image.ref, place)
  return (
    <button ref={place} type="button" className={styles.thumb} title="Open image" onClick={onOpen}>
      {source && <img src={source} alt="" draggable={false} />}
      {source === null && 'Image not found'}
      {source === undefined && <Spinner />}
    </button>
  )
}
