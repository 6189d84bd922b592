import { create } from 'zustand'

interface Opening {
  /** The page to begin with; the first one when there is none of that name. */
  category: string
}

const useSettingsDialog = create<{ opening: Opening | null }>(() => ({ opening: null }))

/** Changes with every wish to see the settings; null while they are closed. */
export const useSettingsOpening = () => useSettingsDialog(state => state.opening)

export const openSettings = (category = 'general') => useSettingsDialog.setState({ opening: { category } })

/** What wasn't saved is dropped. */
export const closeSettings = () => useSettingsDialog.setState({ opening: null })

export const toggleSettings = () => (useSettingsDialog.getState().opening ? closeSettings() : openSettings())
