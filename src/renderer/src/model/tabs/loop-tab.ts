import { create } from 'zustand'
import { LOOP_TAB_ID } from '../../../../shared/organisation/page-tab-ids'
import { openPageTab } from './page-tabs'

/** Where the person was on the loop page. It outlives the page, as long as the window stays. */
interface LoopView {
  tab: 'loops' | 'autocron'
  projectId: string | null
  /** The loop's terminal that is to be shown as soon as it is known. */
  revealed: string | null
}

export const useLoopView = create<LoopView>(() => ({ tab: 'loops', projectId: null, revealed: null }))
export const changeLoopView = useLoopView.setState

/** Leads the person to one loop, as soon as its terminal is known. */
export function revealLoop(terminalId: string): void {
  changeLoopView({ revealed: terminalId })
  openPageTab(LOOP_TAB_ID, 'Loop')
}
