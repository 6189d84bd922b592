export const PHONE_MEMO_MAX_PAGES = 100
/** In UTF-16 code units. */
export const PHONE_MEMO_MAX_PAGE_CHARS = 100_000

/** A session's memo without its secrets. */
export interface PhoneMemoView {
  pages: string[]
  /** Which pages hide one, and can't be changed on the phone. */
  hidden: boolean[]
  /** Comes back with a change, which is refused if the memo has changed since. */
  revision: string
}

export interface PhoneMemoWrite {
  pages: string[]
  revision: string
}

export type PhoneMemoSaved =
  | { status: 'saved'; revision: string }
  | ({ status: 'memo_changed'; message: string } & PhoneMemoView)
  | { status: 'hidden_text'; message: string }
