import { useEffect, useState } from 'react'
import type { AutocronState } from '../../../../shared/schedule/jobs'
import { useLoopPageActive } from '../page-layout'

/** All jobs and their newest runs, as they are while the page is in front. Null until they are known. */
export function useCrons(): AutocronState | null {
  const active = useLoopPageActive()
  const [state, setState] = useState<AutocronState | null>(null)
  useEffect(() => {
    if (!active) return
    let isCurrent = true
    const stop = window.api.onCronState(setState)
    void window.api.listCrons().then(answer => {
      if (isCurrent && answer.success) setState(answer.data)
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [active])
  return state
}
