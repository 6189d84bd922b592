import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'

const NOTICE_RETRY_MS = 2000

interface CommandList {
  commands: readonly ChatCommand[]
  /** A line over the commands: another machine's skills are still being read. */
  notice: string | null
}

/**
 * The commands and skills of a session's agent, once somebody wants them; null until they are there. Where the list is
 * not complete yet, it is read again for as long as the person looks for a command.
 */
export function useCommandList(
  transport: Pick<ChatTransport, 'listCommands'>,
  sessionId: string,
  { isWanted, isSearched }: { isWanted: boolean; isSearched: boolean },
): CommandList | null {
  const [list, setList] = useState<CommandList | null>(null)
  const lastAsk = useRef(0)
  const ask = useEffectEvent(async () => {
    const own = ++lastAsk.current
    const rows = await transport.listCommands(sessionId).catch(() => null)
    if (own !== lastAsk.current) return
    // What was read before still holds. Without any, the next wish asks again.
    if (!rows) setList(list && { ...list })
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
  useEffect(() => {
    if (!isSearched || !list?.notice) return
    const timer = setTimeout(ask, NOTICE_RETRY_MS)
    return () => clearTimeout(timer)
  }, [isSearched, list])
  return list
}
