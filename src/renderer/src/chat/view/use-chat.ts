import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { agentName } from '../../../../shared/agents'
import { apiReplyTurns } from '../../../../shared/conversation/own-words'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { hasEarlierThreadReplies, turnsAfterFork } from '../../../../shared/conversation/threads'
import { useHidesAgents } from '../find/hide-agents'
import { useStopping } from '../hand-off/use-stopping'
import { useUndone } from '../hand-off/use-undone'
import { useIsAnswering } from '../question/use-answering'
import type { HeardState } from '../reading/as-heard'
import { remoteTransport } from '../reading/remote-transport'
import { useConversation } from '../reading/use-conversation'
import { useSteady } from '../steady'
import type { ChatViewProps } from './chat-props'
import { answerNumbersOf, hiddenTurnsOf, ownMessages } from './conversation-facts'
import { useSending } from './use-sending'
import { useWorking } from './use-working'

const NO_TURNS: ConversationSnapshot['turns'] = []

/** Until an answer is there, its question stays. */
const ASKING: HeardState = { state: 'waiting' }

export type Chat = ReturnType<typeof useChat>

/** A session's conversation as its chat shows it, and what the person does in it. */
export function useChat(props: ChatViewProps, { limit, isWriting }: { limit: number; isWriting: boolean }) {
  const { sessionId, transport: base, forkedAt, preferences } = props
  const heard = useIsAnswering(sessionId) ? ASKING : props.heard
  /** A command that shows something in the terminal, while the person is busy here. */
  const [waitingCommand, setWaitingCommand] = useState<string | null>(null)
  const onOpenTerminal = useSteady((command: string) => {
    if (isWriting) setWaitingCommand(command)
    else props.onOpenTerminal(command)
  })!
  const { snapshot: whole, isOld, lacksNews, refresh } = useConversation(base, sessionId, limit, heard)
  const snapshot = useMemo(
    () =>
      whole && forkedAt !== undefined
        ? { ...whole, turns: turnsAfterFork(whole.turns, forkedAt), truncated: false }
        : whole,
    [whole, forkedAt],
  )
  const { remoteHost, totalTurns = 0, agent = null } = snapshot ?? {}
  const turns = snapshot?.turns ?? NO_TURNS
  const transport = useMemo(() => (remoteHost ? remoteTransport(base, remoteHost) : base), [base, remoteHost])
  useOpenedTerminal(snapshot, setWaitingCommand)
  const isAsking = Boolean(snapshot?.prompt)
  // What it had opened there is closed.
  useEffect(() => (isAsking ? () => setWaitingCommand(null) : undefined), [isAsking])

  const sending = useSending({ sessionId, transport, snapshot, isOld, onOpenTerminal, refresh })
  const working = useWorking(snapshot)
  const stopping = useStopping({
    sessionId,
    transport,
    snapshot,
    working,
    onItsWay: sending.waiting[0]?.text,
    refresh,
  })
  const noteMessage = useUndone(snapshot, stopping.lookFor)
  const hidden = useMemo(
    () => hiddenTurnsOf({ turns, agent }, stopping.returned),
    [turns, agent, stopping.returned],
  )

  /** The last message was stopped before an answer began, and is in the message box again. */
  const isTakenBack = hidden.has(turns.length - 1)

  const isHidingAgents = useHidesAgents()
  const neverShowsAgents = preferences?.otherSessionMessages === 'hide'
  return {
    snapshot,
    turns,
    /** More can be read. What a thread has of its parent doesn't count. */
    hasEarlier: whole !== null && hasEarlierTurns(whole, forkedAt),
    transport,
    refresh,
    agentName: agentName(agent),
    // It may seem to go on between two steps, but none comes after that.
    working: working && (!isTakenBack || snapshot?.working === true),
    waiting: isAsking,
    /** Nobody knows how long it has been at that. */
    isOld: isOld || props.isOffline === true,
    /** The agent has said more than is shown. */
    lacksNews,
    isTakenBack,
    sending,
    stopping,
    noteMessage,
    waitingCommand,
    dismissCommand: () => setWaitingCommand(null),
    hidden,
    messages: useMemo(() => ownMessages({ turns, totalTurns }, hidden), [turns, totalTurns, hidden]),
    answerNumbers: useMemo(() => whole && answerNumbersOf(whole), [whole]),
    apiReplies: useMemo(() => apiReplyTurns(turns), [turns]),
    hidesOtherSessions: neverShowsAgents || isHidingAgents,
    /** The choice that the person has about other sessions' messages; null where there are none to choose about. */
    hidesAgents: !neverShowsAgents && turns.some(({ via }) => via) ? isHidingAgents : null,
  }
}

const hasEarlierTurns = (whole: ConversationSnapshot, forkedAt: number | undefined) =>
  forkedAt === undefined ? whole.turns.length < whole.totalTurns : hasEarlierThreadReplies(whole, forkedAt)

/**
 * A queued command that went out may need the terminal's own screen. By then the person does something else, so it is only
 * said. One that went before the chat came doesn't count.
 */
function useOpenedTerminal(snapshot: ConversationSnapshot | null, open: (command: string) => void): void {
  const seen = useRef<string | null | undefined>(undefined)
  const openFor = useEffectEvent(open)
  useEffect(() => {
    if (!snapshot) return
    const opened = snapshot.terminalOpened
    const isNew = seen.current !== undefined && opened !== null && opened.id !== seen.current
    seen.current = opened?.id ?? seen.current ?? null
    if (isNew) openFor(opened.command)
  }, [snapshot])
}
