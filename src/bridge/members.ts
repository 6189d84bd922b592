/** The kinds of member that the page's bridge object has. Types only ride along; at run time a member is its kind. */

/** A message with an answer. `defaults` fills arguments that the page leaves out. */
export interface RequestMember<Args extends unknown[], Answer> {
  kind: 'request'
  defaults: unknown[]
  types?: { args: Args; answer: Answer }
}

/** A one-way message. */
export interface NoticeMember<Args extends unknown[]> {
  kind: 'notice'
  types?: { args: Args }
}

/** Events from the main process. `Keys` come before the callback and choose among events of one name. */
export interface SubscriptionMember<Keys extends string[], Payload extends unknown[]> {
  kind: 'subscription'
  types?: { keys: Keys; payload: Payload }
}

/** Answered by the platform layer, without a message to a handler. */
export interface LocalMember<Args extends unknown[], Answer> {
  kind: 'local'
  types?: { args: Args; answer: Answer }
}

/** A plain value, fixed when the page loads. */
export interface ValueMember<Value> {
  kind: 'value'
  types?: { value: Value }
}

export const request = <Args extends unknown[], Answer>(
  options: { defaults?: unknown[] } = {},
): RequestMember<Args, Answer> => ({ kind: 'request', defaults: options.defaults ?? [] })

export const notice = <Args extends unknown[]>(): NoticeMember<Args> => ({ kind: 'notice' })

export const subscription = <Keys extends string[], Payload extends unknown[]>(): SubscriptionMember<
  Keys,
  Payload
> => ({ kind: 'subscription' })

export const local = <Args extends unknown[], Answer>(): LocalMember<Args, Answer> => ({ kind: 'local' })

export const value = <Value>(): ValueMember<Value> => ({ kind: 'value' })
