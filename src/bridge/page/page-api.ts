import { CONTRACT } from '../contract'
import type { PageApi } from '../types'

/** Terminal views answer a promise: until it is kept, the terminal's program may have to wait. */
type Listener = (...payload: unknown[]) => unknown

/** It comes hundreds of times a second. */
const TERMINAL_OUTPUT = 'terminalData'

interface Platform {
  send(message: unknown[]): void
  onMessage(listener: (message: unknown[]) => unknown): void
  filePath(file: File): Promise<string>
  facts: Record<string, unknown>
}

/**
 * Builds the page's one way into the main process from the table of its members. `beforeChange` is called before the page hears
 * of anything that may change what it shows.
 */
export function buildPageApi(platform: Platform, beforeChange = () => {}): PageApi {
  const pending = new Map<number, { resolve(answer: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<Listener>>()
  // Answers to the page that stood here before may still come, and must find no request under their number.
  let nextId = Math.floor(Math.random() * 2 ** 50)

  platform.onMessage(([kind, subject, ...rest]) => {
    if (subject !== TERMINAL_OUTPUT) beforeChange()
    if (kind === 'event') return hearEvent(listeners, subject as string, rest)
    const request = pending.get(subject as number)
    pending.delete(subject as number)
    if (kind === 'answer') request?.resolve(rest[0])
    else request?.reject(new Error(rest[0] as string))
    return undefined
  })

  const members: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(CONTRACT)) {
    if (member.kind === 'request') {
      members[name] = (...args: unknown[]) =>
        new Promise((resolve, reject) => {
          const id = nextId++
          pending.set(id, { resolve, reject })
          platform.send(['request', id, name, ...withDefaults(args, member.defaults)])
        })
    } else if (member.kind === 'notice') {
      members[name] = (...args: unknown[]) => platform.send(['notice', name, ...args])
    } else if (member.kind === 'subscription') {
      const event = name.charAt(2).toLowerCase() + name.slice(3)
      members[name] = (...args: unknown[]) => {
        const key = eventKey(event, args.slice(0, -1))
        // A listener of its own for every call, so that ending one leaves an equal one in place.
        const callback = args.at(-1) as Listener
        const listener: Listener = (...payload) => callback(...payload)
        const group = listeners.get(key) ?? new Set()
        listeners.set(key, group.add(listener))
        return () => {
          group.delete(listener)
          if (group.size === 0 && listeners.get(key) === group) listeners.delete(key)
        }
      }
    } else if (member.kind === 'value') {
      members[name] = platform.facts[name]
    }
  }
  members.getFilePath = (file: File) => platform.filePath(file)
  return Object.freeze(members) as unknown as PageApi
}

/** Events of one terminal are heard under the event's name and the terminal's id. */
const eventKey = (event: string, keys: unknown[]) => [event, ...keys].join('\0')

function hearEvent(listeners: Map<string, Set<Listener>>, event: string, args: unknown[]): Promise<unknown> {
  const [key, ...rest] = args
  const forOne = typeof key === 'string' ? listeners.get(eventKey(event, [key])) : undefined
  return Promise.all([...tell(listeners.get(event), args), ...tell(forOne, rest)])
}

/** Each listener hears the event, also after one that failed. */
const tell = (listeners: Set<Listener> = new Set(), payload: unknown[]): Promise<unknown>[] =>
  [...listeners].map(async listener => listener(...payload))

const withDefaults = (args: unknown[], defaults: unknown[]): unknown[] =>
  Array.from({ length: Math.max(args.length, defaults.length) }, (_, index) =>
    args[index] === undefined ? defaults[index] : args[index],
  )
