import { type ComponentProps, useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { FRAME_DENIALS } from '../../../shared/documents'
import { hearFrame } from '../ui/framed/hear-frame'
import { StoppedPage, type StopReason } from '../ui/framed/stopped-page'
import { FrameKeyboard } from './frame-keyboard'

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

/** A page from others: a document, a plugin's panel. */
export function FramedPage(props: Omit<FrameProps, 'onStopped'>) {
  const [stopped, setStopped] = useState<StopReason | null>(null)
  if (stopped) return <StoppedPage reason={stopped} onShowAgain={() => setStopped(null)} />
  return <Frame {...props} onStopped={setStopped} />
}

function Frame({ url, onTurnedTo, onMessage, onStopped, ...props }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const turnedTo = useEffectEvent(onTurnedTo)
  const heard = useEffectEvent(onMessage)
  const stop = useEffectEvent(onStopped)
  useEffect(() => {
    const { origin } = new URL(url)
    const keyboard = new FrameKeyboard(
      frame.current!,
      origin,
      () => turnedTo(),
      () => stop('thief'),
    )
    const page = frame.current!.contentWindow!
    const endHearing = hearFrame(
      ({ source }) => source === page,
      message => heard(message, answer => page.postMessage(answer, '*')),
      () => flushSync(() => stop('flood')),
    )
    const endWatching = window.api.onFrameFlood(address => {
      if (new URL(address).origin === origin) flushSync(() => stop('frames'))
    })
    return () => {
      keyboard.stop()
      endWatching()
      endHearing()
    }
  }, [url])
  return (
    <iframe
      ref={frame}
      src={url}
      referrerPolicy="no-referrer"
      // Or the page's own "Copy" fails.
      allow={`clipboard-write; ${FRAME_DENIALS}`}
      {...props}
    />
  )
}
