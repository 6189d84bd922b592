import { createContext, useContext } from 'react'

/** Words along the lower edge of what lists sessions. */
export interface ListNotices {
  /** Copies a text and says so; `label` names it in words. */
  copy(text: string, label: string): void
  /** A failure stays long enough to be read to the end. */
  show(text: string, isFailure?: boolean): void
}

export const NoticesContext = createContext<ListNotices>({ copy: () => {}, show: () => {} })
export const useNotices = () => useContext(NoticesContext)
