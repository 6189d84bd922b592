import { useEffect, useState } from 'react'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { hasEndedTurn, hasOpenStep } from '../../../../shared/conversation/work'

const WORKING_HOLD_MS = 2000
/** In place of a conversation's last turn. */
const NONE = {}

/** Whether the agent is at work. Between two steps it may seem to rest: that alone doesn't end it. */
export function useWorking(snapshot: ConversationSnapshot | null): boolean {
  /** Its latest sign of work. */
  const [sign, setSign] = useState<object | null>(null)
  const isWorking = snapshot?.working === true && snapshot.prompt === null
  const last = snapshot?.turns.at(-1)
  const hasEnded = !snapshot || snapshot.prompt !== null || (last !== undefined && hasEndedTurn(last))
  // A step that has just begun is one, too: its screen may show that later, or not before it asks something.
  const newest = snapshot && (last ?? NONE)
  const [seen, setSeen] = useState(newest)
  if (newest !== seen) {
    setSeen(newest)
    if (seen && last && hasOpenStep(last)) setSign(last)
  }
  useEffect(() => {
    if (isWorking) setSign(NONE)
    else if (hasEnded) setSign(null)
    else if (sign) {
      const timer = setTimeout(setSign, WORKING_HOLD_MS, null)
      return () => clearTimeout(timer)
    }
  }, [isWorking, hasEnded, sign])
  return isWorking || (sign !== null && !hasEnded)
}
