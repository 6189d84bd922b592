import { type ComponentProps, useEffect, useEffectEvent, useRef, useState } from 'react'
import { Button } from '../ui/button'
import { EmptyPlace } from '../ui/places'
import { FrameKeyboard } from './frame-keyboard'
import styles from './framed-page.module.css'

interface FrameProps extends Omit<ComponentProps<'iframe'>, 'src' | 'ref' | 'onMessage'> {
  /** Its origin belongs to this frame alone. */
  url: string
  title: string
  sandbox: string
  /** The person has turned to the page. */
  onTurnedTo(): void
  /** Whatever the page says, and any script in it can say anything. */
  onMessage(message: unknown): void
  /** It takes the keyboard from others again and again. */
  onThief(): void
}

/** A page from others: a document, a plugin's panel. */
export function FramedPage(props: Omit<FrameProps, 'onThief'>) {
  const [isStopped, setIsStopped] = useState(false)
  if (!isStopped) return <Frame {...props} onThief={() => setIsStopped(true)} />
  return (
    <div className={styles.stopped} role="alert">
      <EmptyPlace title="This page was stopped" text="It took the keyboard while you were busy elsewhere.">
        <Button onClick={() => setIsStopped(false)}>Show It Again</Button>
      </EmptyPlace>
    </div>
  )
}

function Frame({ url, onTurnedTo, onMessage, onThief, ...props }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const turnedTo = useEffectEvent(onTurnedTo)
  const heard = useEffectEvent(onMessage)
  const isThief = useEffectEvent(onThief)
  useEffect(() => {
    const keyboard = new FrameKeyboard(
      frame.current!,
      new URL(url).origin,
      () => turnedTo(),
      () => isThief(),
    )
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
