/*
 * Lets the person chat with the agent of a run, or shows a notice with a fitting button when that
 * can't be done. AutocronChat picks the session and holds on to it while it is open in the
 * window's workspaces. SessionChat then sorts out its cases in order: a session that can't be
 * found, one that isn't an agent's, and last the chat itself. What the person does in the chat
 * that leads elsewhere goes back to the page through onOpen and onShowSessions.
 */
import { MessageSquare } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { parseSessionLink } from '../../../../shared/organisation/session-links'
import { findSession } from '../../../../shared/records/lists'
import type { AutocronRun } from '../../../../shared/schedule/jobs'
import { ChatView } from '../../chat/view/chat-view'
import { renameSessionById } from '../../model/edits/sessions'
import { useChatFontSize, useWindow } from '../../model/model'
import { isAgentSession, useAgentPendingVersion } from '../../model/session-view/agent-sessions'
import { desktopTransport } from '../../session-chat/desktop-transport'
import { Button } from '../../ui/button'
import { useLoopPageActive } from '../page-layout'
import styles from './autocron.module.css'
import type { OpenCronSession } from './cron-detail'

interface AutocronChatProps {
  /** Null when no run of the job has a session. */
  sessionId: string | null
  runs: readonly AutocronRun[]
  onOpen: OpenCronSession
  onShowSessions(sessionIds: readonly string[]): void
}

/** A talk with the agent of a run, which may still be in the background. */
export function AutocronChat({ sessionId, ...ways }: AutocronChatProps) {
  const active = useLoopPageActive()
  // The next run doesn't take the place of a session that the person is talking with.
  const [shownId, setShownId] = useState(sessionId)
  const isOpen = useWindow(model => findSession(model.workspaces, shownId) !== undefined)
  // Set while rendering, so React renders again before anything of the old session is drawn. With
  // A shown and open, a new sessionId B waits; once A is gone from the workspaces, B is taken. The
  // second condition ends the repeat, as both ids are then equal.
  if (!isOpen && shownId !== sessionId) setShownId(sessionId)

  // Behind another page the chat is unmounted, but shownId lives in this component and is still
  // there on return.
  if (!active) return null
  // The key gives another session a fresh SessionChat, so no state of the former one carries over.
  if (shownId !== null) return <SessionChat key={shownId} sessionId={shownId} {...ways} />
  return <Notice>No session to talk to yet — run the job, then pick a run's «Talk here».</Notice>
}

function SessionChat({ sessionId, runs, onOpen, onShowSessions }: AutocronChatProps & { sessionId: string }) {
  const session = useWindow(model => findSession(model.workspaces, sessionId)?.session)
  // Before the sessions are restored, a missing one may still turn up, so it isn't called closed
  // and no Resume is offered.
  const isKnown = useWindow(model => model.sessionsRestored)
  const preferences = useWindow(model => model.settings.chat)
  const fontSize = useChatFontSize()
  useAgentPendingVersion()
  const goTo = () => onOpen(sessionId)
  if (!session) {
    // Resuming takes a run of this very session that has a conversation recorded; without one the
    // notice stands alone.
    const canResume = runs.some(run => run.sessionId === sessionId && run.conversation)
    return (
      <Notice action={isKnown && canResume && <Open onClick={goTo}>Resume</Open>}>
        {isKnown ? 'This session was closed.' : 'Looking for the session…'}
      </Notice>
    )
  }
  const toSession = <Open onClick={goTo}>Go to session</Open>
  if (!isAgentSession(session)) {
    return <Notice action={toSession}>Chat isn't available for this session.</Notice>
  }
  return (
    <div className={styles.chat}>
      <div className={styles.chatBar}>
        <span className="truncate">{session.name}</span>
        {toSession}
      </div>
      <div className={styles.chatView}>
        <ChatView
          sessionId={sessionId}
          transport={desktopTransport}
          fontSize={fontSize}
          preferences={preferences}
          onSessionLink={uri => onShowSessions(parseSessionLink(uri) ?? [])}
          onRenameSession={renameSessionById}
          onOpenTerminal={command => onOpen(sessionId, { command })}
          onOpenSessionTerminal={(childId, command) => onOpen(childId, { command })}
        />
      </div>
    </div>
  )
}

const Notice = ({ children, action }: { children: string; action?: ReactNode }) => (
  <div className={styles.notice}>
    <MessageSquare size={24} strokeWidth={1.5} />
    <p>{children}</p>
    {action}
  </div>
)

const Open = ({ children, onClick }: { children: string; onClick(): void }) => (
  <Button size="small" onClick={onClick}>
    {children}
  </Button>
)
