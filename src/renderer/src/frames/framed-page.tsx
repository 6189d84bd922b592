import { type ComponentProps, useEffect, useEffectEvent, useRef } from 'react'
import { FrameKeyboard } from './frame-keyboard'

interface FramedPageProps extends Omit<ComponentProps<'iframe'>, 'src' | 'ref' | 'onMessage'> {
  /** Its origin belongs to this frame alone. */
  url: string
  title: string
  sandbox: string
  /** The person has turned to the page. */
  onTurnedTo(): void
  /** Whatever the page says, and any script in it can say anything. */
  onMessage(message: unknown): void
}

/** A page from others: a document, a plugin's panel. */
export function FramedPage({ url, onTurnedTo, onMessage, ...props }: FramedPageProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const turnedTo = useEffectEvent(onTurnedTo)
  const heard = useEffectEvent(onMessage)
  useEffect(() => {
    const keyboard = new FrameKeyboard(frame.current!, new URL(url).origin, () => turnedTo())
    const listen = ({ source, data }: MessageEvent) => {
      if (source === frame.current?.contentWindow) heard(data)
    }
    window.addEventListener('message', listen)
    return () => {
      keyboard.stop()
      window.removeEventListener('message', listen)
    }
  }, [url])
  return (
    <iframe
      ref={frame}
      src={url}
      referrerPolicy="no-referrer"
      // Or the page's own "Copy" fails.
      allow="clipboard-write"
      {...props}
    />
  )
}
