import { create } from 'zustand'
import { type GettingStartedAnswer, gettingStartedVisible } from '../../../shared/getting-started'
import { follow } from '../model/model'

const CHECK_INTERVAL_MS = 3000

const useChecklist = create<{ state: GettingStartedAnswer | null }>(() => ({ state: null }))

/** The checklist as long as it is to be seen. */
export function useGettingStarted(): GettingStartedAnswer | null {
  const { state } = useChecklist()
  return gettingStartedVisible(state) ? state : null
}

const isVisible = () => gettingStartedVisible(useChecklist.getState().state)

/** Of answers that cross, the one to the latest question counts. */
let lastQuestion = 0

async function take(ask: () => Promise<GettingStartedAnswer | null>): Promise<void> {
  const question = ++lastQuestion
  try {
    const state = await ask()
    if (question === lastQuestion) useChecklist.setState({ state })
  } catch (error) {
    console.error('[getting-started]', error)
  }
}

export const beginGettingStarted = () => take(() => window.api.gettingStartedBegin())
export const refreshGettingStarted = () => take(() => window.api.gettingStartedCheck())

export function dismissGettingStarted(): void {
  // It goes without waiting.
  useChecklist.setState(({ state }) => ({ state: state && { ...state, dismissed: true } }))
  void take(() => window.api.gettingStartedDismiss())
}

/** Looks again now and then, and whenever the workspaces change, for as long as the checklist is on screen. */
export function followGettingStarted(): void {
  let timer: ReturnType<typeof setInterval> | undefined
  const watch = () => {
    clearInterval(timer)
    if (!isVisible()) return
    void refreshGettingStarted()
    timer = setInterval(refreshGettingStarted, CHECK_INTERVAL_MS)
  }
  useChecklist.subscribe(({ state }, before) => {
    if (gettingStartedVisible(state) !== gettingStartedVisible(before.state)) watch()
  })
  follow(({ workspaces }) => workspaces, watch)
  follow(
    ({ sessionsRestored }) => sessionsRestored,
    isRestored => isRestored && take(() => window.api.gettingStartedGet()),
  )
}
