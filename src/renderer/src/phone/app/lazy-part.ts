import { type ComponentType, createElement, lazy, useState } from 'react'
import { getMe, NoAnswer } from '../requests/client'
import { onConnectionReturn } from '../requests/page-return'
import { repeatUntilAnswered } from '../requests/repeating'

const RELOADED_KEY = 'phone-reloaded-at'
const RELOADED_LATELY_MS = 30_000

type Part<Props> = ComponentType<Props>

/** A part of the page that comes when it is needed. */
export function lazyPart<Props extends object>(load: () => Promise<{ default: Part<Props> }>) {
  let loaded: Part<Props> | null = null
  const fetchAhead = async () => {
    const part = await load()
    loaded = part.default
    return part
  }
  const later = lazy(() => Promise.race([fetchAhead(), lineBreak()]).catch(loadPageAnew))
  const pick = () => loaded ?? later
  return Object.assign((props: Props) => createElement(Picked<Props>, { pick, props }), { fetchAhead })
}

/** React lets whatever it waits for appear 300 ms later, even when it is there already. */
function Picked<Props extends object>({ pick, props }: { pick(): Part<Props>; props: Props }) {
  const [part] = useState(pick)
  return createElement(part, props)
}

/** What was on its way when the line broke never comes, and the browser doesn't ask for it again. */
function lineBreak(): Promise<never> {
  return new Promise((_, reject) => {
    const stop = onConnectionReturn(wasAway => {
      if (!wasAway) return
      stop()
      reject(new NoAnswer())
    })
  })
}

/** The connection was gone, or Orvane was updated since this page came: its parts have other names then. */
async function loadPageAnew(error: unknown): Promise<never> {
  await repeatUntilAnswered(getMe, Infinity)
  const wasLately = Date.now() - Number(sessionStorage.getItem(RELOADED_KEY)) < RELOADED_LATELY_MS
  if (wasLately) throw error
  sessionStorage.setItem(RELOADED_KEY, String(Date.now()))
  location.reload()
  return new Promise(() => {})
}
