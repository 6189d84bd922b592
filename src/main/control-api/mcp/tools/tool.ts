import type { ControlApiService } from '../../control-api-service'
import type { Fields } from '../../routes/fields'

export interface ToolInput {
  args: Fields
  /** What the client calls itself. */
  client: string
  /** The session that the request was sent from. */
  caller: string | undefined
  /** Fires when the client leaves. */
  signal: AbortSignal
}

/** Answers a text for the agent, or what it gets as JSON. */
type Run = (service: ControlApiService, input: ToolInput) => unknown

export interface Tool {
  name: string
  description: string
  inputSchema: { type: 'object'; properties: Readonly<Record<string, Property>>; required?: string[] }
  run: Run
}

export interface Property {
  type: string | readonly string[]
  description?: string
  enum?: readonly (string | null)[]
  items?: { type: 'string' }
}

/** Arguments that must be there have an asterisk in front of their name. */
export function tool(
  name: string,
  description: string,
  args: Readonly<Record<string, Property>>,
  run: Run,
): Tool {
  const names = Object.keys(args)
  const required = names.filter(name => name.startsWith('*')).map(name => name.slice(1))
  const properties = Object.fromEntries(names.map(name => [name.replace('*', ''), args[name]!]))
  return {
    name,
    description,
    inputSchema: { type: 'object', properties, ...(required.length > 0 && { required }) },
    run,
  }
}

const property = (type: Property['type']) => (description?: string) => ({
  type,
  ...(description && { description }),
})

export const text = property('string')
export const number = property('number')
export const flag = property('boolean')
export const textOrNull = property(['string', 'null'])
export const numberOrId = property(['integer', 'string'])

export const texts = (description?: string): Property => ({
  type: 'array',
  items: { type: 'string' },
  ...(description && { description }),
})

export const word = (words: readonly string[], description?: string): Property => ({
  type: 'string',
  enum: words,
  ...(description && { description }),
})

export const SESSION_ID = text('Session id returned by open_session or list_sessions.')
