import { Refusal } from '../../refusal'

export interface RouteInput {
  body: Readonly<Record<string, unknown>>
  query: URLSearchParams
  /** The named parts of the path. */
  params: Readonly<Record<string, string>>
  /** What the client calls itself. */
  client: string
  /** The session that the request was sent from. */
  caller: string | undefined
  /** Fires when the client leaves. */
  signal: AbortSignal
}

type Handler = (input: RouteInput) => unknown

export interface Route {
  method: 'GET' | 'POST' | 'DELETE'
  template: string
  /** For people who read the list of routes. */
  does: string
  handle: Handler
  pattern: RegExp
  names: string[]
}

/** A part of the path that begins with a colon stands for any text without a slash. */
export function route(method: Route['method'], template: string, does: string, handle: Handler): Route {
  const names: string[] = []
  const pattern = template.replace(/:(\w+)/g, (_, name) => {
    names.push(name)
    return '([^/]+)'
  })
  return { method, template, does, handle, pattern: new RegExp(`^${pattern}$`), names }
}

/** Answers the named parts of the path; null when the route isn't meant. */
export function matchRoute(route: Route, method: string, path: string): Record<string, string> | null {
  const found = route.method === method ? route.pattern.exec(path) : null
  if (!found) return null
  return Object.fromEntries(route.names.map((name, place) => [name, decoded(found[place + 1]!)]))
}

function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    throw new Refusal('bad_path', 'A path segment has a broken %-escape')
  }
}

/** An answer that says that something was made. */
export class Created {
  constructor(readonly value: unknown) {}
}

/** For what is made only if it isn't there yet. */
export const createdIf = (isNew: boolean, value: unknown): unknown => (isNew ? new Created(value) : value)
