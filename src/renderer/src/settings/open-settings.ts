import { create } from 'zustand'

interface Opening {
  number: number
  /** The page to begin with; the first one when there is none of that name. */
  category: string
  /** The row or heading on it to show. */
  title?: string
}

const useSettingsDialog = create<{ opening: Opening | null }>(() => ({ opening: null }))

let openings = 0

/** Null while the settings are closed. Each opening has a number of its own. */
export const useSettingsOpening = () => useSettingsDialog(state => state.opening)

export const openSettings = (category = 'general', title?: string) =>
  useSettingsDialog.setState({ opening: { number: ++openings, category, title } })

/** What wasn't saved is dropped. */
export const closeSettings = () => useSettingsDialog.setState({ opening: null })

export const toggleSettings = () => (useSettingsDialog.getState().opening ? closeSettings() : openSettings())
