import { create } from 'zustand'

const usePanel = create(() => ({ isOpen: false }))

export const useIsPanelOpen = () => usePanel(state => state.isOpen)

export const checklistsAreOpen = () => usePanel.getState().isOpen

export const toggleChecklists = () => usePanel.setState(({ isOpen }) => ({ isOpen: !isOpen }))
export const closeChecklists = () => usePanel.setState({ isOpen: false })
