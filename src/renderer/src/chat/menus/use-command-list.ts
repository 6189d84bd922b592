import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'

const RETRY_MS = 2000

interface CommandList {
  commands: readonly ChatCommand[]
  /** A line over the commands: another machine's skills are still being read. */
  notice: string | null
}

/**
 * The commands and skills of a session's agent, once somebody wants them; null until they are there. Where the list is
 * not complete yet, or could not be read, it is read again for as long as the person looks for a command.
 */
export function useCommandList(
  transport: Pick<ChatTransport, 'listCommands'>,
  sessionId: string,
  { isWanted, isSearched }: { isWanted: boolean; isSearched: boolean },
): CommandList | null {
  const [list, setList] = useState<CommandList | null>(null)
  const [failures, setFailures] = useState(0)
  const lastAsk = useRef(0)
  const ask = useEffectEvent(async () => {
    const own = ++lastAsk.current
    const rows = await transport.listCommands(sessionId).catch(() => null)
    if (own !== lastAsk.current) return
    // What was read before still holds.
    if (!rows) setFailures(count => count + 1)
    else {
      setList({
        commands: rows.filter(({ source }) => source !== 'notice'),
        notice: rows.find(({ source }) => source === 'notice')?.description ?? null,
      })
    }
  })
  const isMissing = isWanted && !list
  useEffect(() => {
    if (isMissing) void ask()
  }, [isMissing])
  const isPartial = list ? list.notice !== null : failures > 0
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each answer
  useEffect(() => {
    if (!isSearched || !isPartial) return
    const timer = setTimeout(ask, RETRY_MS)
    return () => clearTimeout(timer)
  }, [isSearched, isPartial, list, failures])
  return list
}
