import { useEffect, useState } from 'react'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { hasEndedTurn } from '../../../../shared/conversation/work'

const WORKING_HOLD_MS = 2000

/** Whether the agent is at work. Between two steps it may seem to rest: that alone doesn't end it. */
export function useWorking(snapshot: ConversationSnapshot | null): boolean {
  const [isHeld, setIsHeld] = useState(false)
  const isWorking = snapshot?.working === true && snapshot.prompt === null
  const last = snapshot?.turns.at(-1)
  const hasEnded = !snapshot || snapshot.prompt !== null || (last !== undefined && hasEndedTurn(last))
  useEffect(() => {
    if (isWorking) setIsHeld(true)
    else if (hasEnded) setIsHeld(false)
    else {
      const timer = setTimeout(setIsHeld, WORKING_HOLD_MS, false)
      return () => clearTimeout(timer)
    }
  }, [isWorking, hasEnded])
  return isWorking || (isHeld && !hasEnded)
}
