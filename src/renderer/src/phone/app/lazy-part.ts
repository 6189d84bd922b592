import { type ComponentType, createElement, lazy, useEffect, useState } from 'react'
import { createStore } from 'zustand/vanilla'
import { getMe, NoAnswer } from '../requests/client'
import { onConnectionReturn } from '../requests/page-return'
import { repeatUntilAnswered } from '../requests/repeating'

const RELOADED_KEY = 'phone-reloaded-at'
const RELOADED_LATELY_MS = 30_000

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
    const part = await load()
    loaded = part.default
    return part
  }
  const later = lazy(() =>
    Promise.race([fetchAhead(), lineBreak()]).catch(error => loadAgain(error, () => loaded)),
  )
  const pick = () => loaded ?? later
  return Object.assign((props: Props) => createElement(Picked<Props>, { pick, props }), { fetchAhead })
}

const smallParts: (() => Promise<unknown>)[] = []

/** One of a few kilobytes. It comes before anybody opens it: on a busy line it would wait behind all else. */
export function smallPart<Props extends object>(load: () => Promise<{ default: Part<Props> }>) {
  const part = lazyPart(load)
  smallParts.push(part.fetchAhead)
  return part
}

export async function fetchSmallParts(): Promise<void> {
  for (const fetchAhead of smallParts) await fetchAhead()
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

/**
 * The connection was gone, or Orvane was updated since this page came: its parts have other names then. So all of the page is
 * loaded, unless the part has come after all.
 */
async function loadAgain<Props>(
  error: unknown,
  lateComer: () => Part<Props> | null,
): Promise<{ default: Part<Props> }> {
  await repeatUntilAnswered(getMe, Infinity)
  await untilAwaited()
  const part = lateComer()
  if (part) return { default: part }
  const wasLately = Date.now() - Number(sessionStorage.getItem(RELOADED_KEY)) < RELOADED_LATELY_MS
  if (wasLately) throw error
  sessionStorage.setItem(RELOADED_KEY, String(Date.now()))
  location.reload()
  return new Promise(() => {})
}
