import type { Contract } from './contract'
import type { LocalMember, NoticeMember, RequestMember, SubscriptionMember, ValueMember } from './members'

/** One member as the page sees it. */
type PageSide<Member> =
  Member extends RequestMember<infer Args, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Member extends NoticeMember<infer Args>
      ? (...args: Args) => void
      : Member extends SubscriptionMember<infer Keys, infer Payload>
        ? (...args: [...Keys, callback: (...payload: Payload) => void]) => () => void
        : Member extends LocalMember<infer Args, infer Answer>
          ? (...args: Args) => Answer
          : Member extends ValueMember<infer Value>
            ? Value
            : never

/** The page's `window.api`. */
export type PageApi = { readonly [Name in keyof Contract]: PageSide<Contract[Name]> }

type NamesOf<Kind extends string> = {
  [Name in keyof Contract]: Contract[Name] extends { kind: Kind } ? Name : never
}[keyof Contract]

export type RequestName = NamesOf<'request'>
export type NoticeName = NamesOf<'notice'>
type SubscriptionName = NamesOf<'subscription'>

export type RequestArgs<Name extends RequestName> =
  Contract[Name] extends RequestMember<infer Args, unknown> ? Args : never
export type RequestAnswer<Name extends RequestName> =
  Contract[Name] extends RequestMember<infer _Args, infer Answer> ? Answer : never
type NoticeArgs<Name extends NoticeName> = Contract[Name] extends NoticeMember<infer Args> ? Args : never

/** What a page sends to the main process. */
export type MessageName = RequestName | NoticeName
export type MessageArgs<Name extends MessageName> = Name extends RequestName
  ? RequestArgs<Name>
  : Name extends NoticeName
    ? NoticeArgs<Name>
    : never

/** An event is named after the member that listens to it: `onInbox` hears "inbox". */
export type EventName = SubscriptionName extends `on${infer Rest}` ? Uncapitalize<Rest> : never
type MemberOf<Event extends EventName> = `on${Capitalize<Event>}` & SubscriptionName

/** What is sent with an event: first the keys that choose the listeners, then the payload. */
export type EventArgs<Event extends EventName> =
  Contract[MemberOf<Event>] extends SubscriptionMember<infer Keys, infer Payload>
    ? [...Keys, ...Payload]
    : never

/** Sends one event to every open window. */
export type Broadcast = <Event extends EventName>(event: Event, ...args: EventArgs<Event>) => void

/** The window page that a message came from. */
export interface Caller {
  /** Numeric page id; it stays the same when the page reloads. */
  pageId: number
}

/** Where the main process registers the handlers behind `window.api`. */
export interface WindowRequests {
  handle<Name extends RequestName>(
    name: Name,
    handler: (
      caller: Caller,
      ...args: RequestArgs<Name>
    ) => RequestAnswer<Name> | Promise<RequestAnswer<Name>>,
  ): void
  listen<Name extends NoticeName>(
    name: Name,
    listener: (caller: Caller, ...args: NoticeArgs<Name>) => void,
  ): void
}
