/*
 * Offers sessions that can be put under the one in the middle, narrowed by what is typed. The
 * query is the only state here; a chosen id goes to `onAdd`, and the choices are worked out again
 * once the parent passes new `relatedIds`. Nothing is added to the list locally.
 */
import { Plus } from 'lucide-react'
import { type KeyboardEvent, useMemo, useRef, useState } from 'react'
import { addableSessions } from '../../../../shared/organisation/session-mentions'
import { isTalkSession } from '../../../../shared/organisation/talk-sessions'
import type { Workspace } from '../../../../shared/records/workspaces'
import { SearchField } from '../../ui/field'
import { SessionChoice } from '../session-choice'
import styles from './related-list.module.css'
import { TalkMark } from './related-session-row'

interface AddRelatedSessionProps {
  sessionId: string
  workspaces: readonly Workspace[]
  relatedIds: ReadonlySet<string>
  onAdd(id: string): void
}

/** Puts another session under the one in the middle. */
export function AddRelatedSession({ sessionId, workspaces, relatedIds, onAdd }: AddRelatedSessionProps) {
  const [query, setQuery] = useState('')
  const field = useRef<HTMLInputElement>(null)
  // An empty query is passed on too, so there are choices before anything is typed. The note for
  // an empty result tells the two cases apart by the trimmed query.
  const choices = useMemo(
    () => addableSessions(workspaces, sessionId, relatedIds, query),
    [workspaces, sessionId, relatedIds, query],
  )
  const clearOnEscape = (event: KeyboardEvent) => {
    // Escape is used up here only while there is text to clear. In an empty field it keeps its
    // default and can serve whoever listens further up.
    if (event.key !== 'Escape' || query === '') return
    event.preventDefault()
    setQuery('')
  }
  const add = (id: string) => {
    setQuery('')
    // What was pressed goes, and the next one may be looked for at once.
    field.current!.focus()
    // Comes last, when the field is already cleared and focused, so the new choices can't take the
    // keyboard away with the pressed button.
    onAdd(id)
  }
  return (
    <div className={styles.add}>
      <SearchField
        ref={field}
        placeholder="Add a session — type a session or workspace name"
        aria-label="Add a session"
        value={query}
        onChange={event => setQuery(event.target.value)}
        onClear={() => setQuery('')}
        onKeyDown={clearOnEscape}
      />
      <div className={styles.choices}>
        {choices.map(entry => (
          <SessionChoice
            key={entry.session.id}
            entry={entry}
            icon={<Plus size={14} />}
            mark={isTalkSession(entry.session) && <TalkMark />}
            title="Add to related sessions"
            onClick={() => add(entry.session.id)}
          />
        ))}
        {choices.length === 0 && (
          <p className={styles.none}>
            {query.trim() === '' ? 'Every other session is already related.' : 'No session matches.'}
          </p>
        )}
      </div>
    </div>
  )
}
