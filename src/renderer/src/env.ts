import type { PageApi } from '../../bridge/types'

declare global {
  interface Window {
    /** The page's way into the main process; in place before anything is drawn. */
    api: PageApi
  }
}
