import { createPortal } from 'react-dom'
import { create } from 'zustand'
import { ALWAYS_READ } from '../layers/dialog'

const KEPT = 3

const useSaid = create<{ said: readonly { id: number; text: string }[] }>(() => ({ said: [] }))
let lastId = 0

/** Says something to people who hear the page, once they have heard what they are listening to. */
export function announce(text: string): void {
  useSaid.setState(({ said }) => ({ said: [...said, { id: ++lastId, text }].slice(-KEPT) }))
}

/**
 * Where it is said. Screen readers read what comes into a place that they know already, and seldom a place that comes with its
 * words: so there is one, for as long as the page.
 */
export function Announcer() {
  const said = useSaid(state => state.said)
  return createPortal(
    <div className="visually-hidden" role="log" aria-label="News" {...{ [ALWAYS_READ]: '' }}>
      {said.map(({ id, text }) => (
        <p key={id}>{text}</p>
      ))}
    </div>,
    document.body,
  )
}
