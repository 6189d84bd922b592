import { type ComponentType, createElement, lazy, useEffect, useState } from 'react'
import { createStore } from 'zustand/vanilla'
import { getMe } from '../requests/client'
import { pause, reconnectDelay, repeatUntilAnswered } from '../requests/repeating'

const RELOADED_KEY = 'phone-reloaded-at'
const RELOADED_LATELY_MS = 30_000
const LOST_TIMES = 4

type Part<Props> = ComponentType<Props>

/** How many places on screen wait for their part. */
const awaited = createStore(() => 0)

/** Stands wherever a part is awaited. Whoever has gone on elsewhere meanwhile keeps the page as it is. */
export function Awaited(): null {
  useEffect(() => {
    awaited.setState(count => count + 1, true)
    return () => awaited.setState(count => count - 1, true)
  }, [])
  return null
}

function untilAwaited(): Promise<void> {
  return new Promise(resolve => {
    const look = () => {
      if (awaited.getState() === 0) return
      stop()
      resolve()
    }
    const stop = awaited.subscribe(look)
    look()
  })
}

/** A part of the page that comes when it is needed. It must be `Awaited` until it is there. */
export function lazyPart<Props extends object>(load: () => Promise<{ default: Part<Props> }>) {
  let loaded: Part<Props> | null = null
  const fetchAhead = async () => {
    const part = await loadUntilThere(load)
    loaded = part.default
    return part
  }
  const later = lazy(() => fetchAhead().catch(openUpdatedPage))
  const pick = () => loaded ?? later
  return Object.assign((props: Props) => createElement(Picked<Props>, { pick, props }), { fetchAhead })
}

type FetchAhead = () => Promise<unknown>
const smallParts: FetchAhead[] = []
const largeParts: FetchAhead[] = []

/** One of a few kilobytes. It comes before anybody opens it: on a busy line it would wait behind all else. */
export function smallPart<Props extends object>(load: () => Promise<{ default: Part<Props> }>) {
  const part = lazyPart(load)
  smallParts.push(part.fetchAhead)
  return part
}

/** One that people want at once also where there is no line. It comes after all else. */
export function largePart<Props extends object>(load: () => Promise<{ default: Part<Props> }>) {
  const part = lazyPart(load)
  largeParts.push(part.fetchAhead)
  return part
}

export async function fetchPartsAhead(): Promise<void> {
  for (const fetchAhead of [...smallParts, ...largeParts]) await fetchAhead()
}

/** React lets whatever it waits for appear 300 ms later, even when it is there already. */
function Picked<Props extends object>({ pick, props }: { pick(): Part<Props>; props: Props }) {
  const [part] = useState(pick)
  return createElement(part, props)
}

const GONE = 'NotFoundError'
const isGone = (error: unknown) => error instanceof DOMException && error.name === GONE

const wasReloadedLately = () => Date.now() - Number(sessionStorage.getItem(RELOADED_KEY)) < RELOADED_LATELY_MS

/** Its files are fetched before (`phone.html`), but a browser that keeps nothing asks for them again, and may lose them. */
async function loadUntilThere<Loaded>(load: () => Promise<Loaded>): Promise<Loaded> {
  let failure: unknown
  for (let retry = 0; ; retry++) {
    try {
      return await load()
    } catch (error) {
      // What the part's own code throws is the very same each time.
      if (isGone(error) || error === failure) throw error
      failure = error
      // Some browsers never ask again for code that they lost once. A new page gets it.
      if (retry + 1 >= LOST_TIMES && !wasReloadedLately()) throw new DOMException(String(error), GONE)
    }
    await pause(reconnectDelay(retry))
    await repeatUntilAnswered(getMe, Infinity)
  }
}

/** This page can't get its part any more, mostly since Orvane was updated: its parts have other names then. */
async function openUpdatedPage(error: unknown): Promise<never> {
  if (!isGone(error)) throw error
  do {
    await untilAwaited()
    // Without an answer just before, there might be no page at all.
    await repeatUntilAnswered(getMe, Infinity)
  } while (awaited.getState() === 0)
  if (wasReloadedLately()) throw error
  sessionStorage.setItem(RELOADED_KEY, String(Date.now()))
  location.reload()
  return new Promise(() => {})
}
