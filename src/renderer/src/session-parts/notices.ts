import { createContext, useContext } from 'react'

/** Words along the sidebar's lower edge. */
export interface SidebarNotices {
  /** Copies a text and says so; `label` names it in words. */
  copy(text: string, label: string): void
  show(text: string): void
}

export const NoticesContext = createContext<SidebarNotices>({ copy: () => {}, show: () => {} })
export const useNotices = () => useContext(NoticesContext)
