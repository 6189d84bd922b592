import { type ComponentType, createElement, useEffect, useState } from 'react'

interface Part {
  component: ComponentType | null
  load(): Promise<void>
}

const parts: Part[] = []

/**
 * A component that the window's first picture can do without: it comes when it is needed, or with `loadLaterParts`.
 * React's own `lazy` would show it 300 ms late.
 */
export function laterPart<Module, Name extends string & keyof Module>(
  load: () => Promise<Module>,
  name: Name,
): Module[Name] {
  const part: Part = {
    component: null,
    async load() {
      part.component = (await load())[name] as ComponentType
    },
  }
  parts.push(part)
  const component = (props: object) => createElement(Later, { part, props })
  return Object.defineProperty(component, 'name', { value: name }) as Module[Name]
}

function Later({ part, props }: { part: Part; props: object }) {
  const [isThere, setIsThere] = useState(part.component !== null)
  const [error, setError] = useState<unknown>(null)
  useEffect(() => {
    if (!isThere) part.load().then(() => setIsThere(true), setError)
  }, [part, isThere])
  if (error) throw error
  return part.component && createElement(part.component, props)
}

/** Loads all of them, one after the other, while the page has nothing else to do. */
export async function loadLaterParts(): Promise<void> {
  for (const part of parts) {
    await new Promise(resolve => requestIdleCallback(resolve))
    await part.load().catch(error => console.error('[window] A part could not be loaded:', error))
  }
}
