import { useEffect, useState } from 'react'
import { type AgentCliStatuses, unknownAgentCliStatuses } from '../../../shared/agent-links'

/** What the last menu learned, so that the next one doesn't start from nothing. */
let lastKnown = unknownAgentCliStatuses()

/** Which agent programs are installed, asked again by every reader that appears. */
export function useAgentCliStatus(): AgentCliStatuses {
  const [statuses, setStatuses] = useState(lastKnown)
  useEffect(() => {
    let isShown = true
    window.api
      .agentCliStatus()
      .then(answer => {
        lastKnown = answer
        if (isShown) setStatuses(answer)
      })
      .catch(error => console.warn('[sidebar] cannot tell which agents are installed:', error))
    return () => {
      isShown = false
    }
  }, [])
  return statuses
}
