import { useEffect, useState } from 'react'
import type { Result } from '../../../../shared/records/results'
import type { LoopState } from '../../../../shared/schedule/loops'
import { showToast } from '../../ui/notices/toast'

/** Before the first answer. */
const EMPTY_STATE: LoopState = { projects: [], sessions: [] }
export const areLoopsKnown = (loops: LoopState) => loops !== EMPTY_STATE

/** All loops, as they are while the page is in front and as they were when it went. */
export function useLoops(active: boolean): LoopState {
  const [state, setState] = useState(EMPTY_STATE)
  useEffect(() => {
    if (!active) return
    let isCurrent = true
    const stop = window.api.onLoopUpdate(update => setState(update.state))
    void window.api.listLoops().then(answer => {
      if (isCurrent && answer.success) setState(answer.data)
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [active])
  return state
}

/** What was done shows in the next state of the loops; what was not is said, with a way to try it again. */
export async function sayFailure(request: Promise<Result<unknown>>, tryAgain?: () => void): Promise<void> {
  const answer = await request
  if (answer.success) return
  const action = tryAgain && { label: 'Try Again', onPress: tryAgain }
  showToast({ tone: 'failed', text: answer.error, action })
}
