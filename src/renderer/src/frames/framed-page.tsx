import { type ComponentProps, useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { Button } from '../ui/button'
import { EmptyPlace } from '../ui/places'
import { contentSize } from './content-size'
import { FrameKeyboard } from './frame-keyboard'
import styles from './framed-page.module.css'
import { MessageBudget } from './message-budget'

interface FrameProps extends Omit<ComponentProps<'iframe'>, 'src' | 'ref' | 'onMessage'> {
  /** Its origin belongs to this frame alone. */
  url: string
  title: string
  sandbox: string
  /** The person has turned to the page. */
  onTurnedTo(): void
  /** Whatever the page says, and any script in it can say anything. The answer reaches whichever page is in the frame then. */
  onMessage(message: unknown, answer: (message: unknown) => void): void
  onStopped(reason: StopReason): void
}

const STOPPED = {
  thief: 'It took the keyboard while you were busy elsewhere.',
  flood: 'It told the window more than that can follow.',
}
type StopReason = keyof typeof STOPPED

/** A page from others: a document, a plugin's panel. */
export function FramedPage(props: Omit<FrameProps, 'onStopped'>) {
  const [stopped, setStopped] = useState<StopReason | null>(null)
  if (!stopped) return <Frame {...props} onStopped={setStopped} />
  return (
    <div className={styles.stopped} role="alert">
      <EmptyPlace title="This page was stopped" text={STOPPED[stopped]}>
        <Button onClick={() => setStopped(null)}>Show It Again</Button>
      </EmptyPlace>
    </div>
  )
}

function Frame({ url, onTurnedTo, onMessage, onStopped, ...props }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const turnedTo = useEffectEvent(onTurnedTo)
  const heard = useEffectEvent(onMessage)
  const stop = useEffectEvent(onStopped)
  useEffect(() => {
    const keyboard = new FrameKeyboard(
      frame.current!,
      new URL(url).origin,
      () => turnedTo(),
      () => stop('thief'),
    )
    const budget = new MessageBudget()
    const page = frame.current!.contentWindow!
    const listen = (event: MessageEvent) => {
      if (event.source !== page) return
      const begun = performance.now()
      heard(event.data, message => page.postMessage(message, '*'))
      const now = performance.now()
      if (!budget.isOverWith(now, now - begun, contentSize(event.data))) return
      // Many more wait already.
      window.removeEventListener('message', listen)
      flushSync(() => stop('flood'))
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
