/*
 * Gathers the sessions that wait, by an unread inbox entry, the screen status or a reported
 * status, and announces those that weren't waiting at the last look.
 */
import { useEffect, useMemo, useRef } from 'react'
import { readModel, useWindow } from '../model/model'
import { onScreenSessionIds } from '../model/on-screen'
import { useInbox } from '../model/pushed/inbox'
import { useAllSessionScreenStatuses } from '../model/pushed/screen-status'
import { showsChat } from '../model/session-view/input-focus'
import { announce } from '../ui/notices/announcer'

/** Tells people who hear the window which sessions begin to wait for them. It draws nothing. */
export function WaitingNews(): null {
  const workspaces = useWindow(model => model.workspaces)
  const reported = useWindow(model => model.sessionStatuses)
  const { statuses } = useAllSessionScreenStatuses()
  const inbox = useInbox()
  const waiting = useMemo(() => {
    const askedBy = new Set(inbox.filter(({ readAt }) => !readAt).map(({ sessionId }) => sessionId))
    return workspaces
      .flatMap(({ sessions }) => sessions)
      .filter(
        ({ id }) =>
          askedBy.has(id) || statuses.get(id)?.state === 'waiting' || reported[id]?.awaitingInput === true,
      )
  }, [workspaces, reported, statuses, inbox])

  // Starts empty, so sessions that already wait at mount count as new.
  const known = useRef<ReadonlySet<string>>(new Set())
  useEffect(() => {
    // The old set is read before it is replaced. Sessions skipped for their chat are recorded as
    // well, so hiding the chat later doesn't announce them; one that stops waiting and starts
    // again counts as new.
    const before = known.current
    known.current = new Set(waiting.map(({ id }) => id))
    // A chat says by itself what its agent asks.
    const chats = onScreenSessionIds(readModel()).filter(showsChat)
    for (const { id, name } of waiting) {
      if (!before.has(id) && !chats.includes(id)) announce(`${name} waits for you`)
    }
  }, [waiting])
  return null
}
