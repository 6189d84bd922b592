/*
 * Shows a small dialog in which a session is found by typing and picked by a click or with Enter.
 * The query is the only state, and the list is derived from it and from `sessions`. Picking goes
 * through one function for mouse and keyboard, which closes the dialog and reports the ID. The
 * keyboard focus moves into the field on opening and is handed back on closing.
 */
import { type KeyboardEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { SessionEntry } from '../../../../shared/records/lists'
import { wordSearch } from '../../../../shared/text/word-search'
import { TextField } from '../../ui/field'
import { useCloseOnOutside } from '../../ui/layers/close-on-outside'
import { returnKeyboard } from '../../ui/layers/keyboard'
import { SessionChoice } from '../session-choice'
import styles from './toolbar.module.css'

/**
 * Applies to the matches, not to the sessions searched: the 51st match is not drawn, but a longer
 * query can bring it up.
 */
const MAX_CHOICES = 50

interface CenterPickerProps {
  sessions: readonly SessionEntry[]
  centerId: string | null
  onPick(id: string): void
  onClose(): void
}

/** Finds a session to put in the middle. */
export function CenterPicker({ sessions, centerId, onPick, onClose }: CenterPickerProps) {
  const [query, setQuery] = useState('')
  const panel = useCloseOnOutside(onClose)
  const field = useRef<HTMLInputElement>(null)
  // The focused element has to be read before `focus()`, or the field itself would be remembered
  // as the one to return to. The panel element is kept in a constant as well, because the ref can
  // be cleared by the time the cleanup runs.
  useLayoutEffect(() => {
    const holder = document.activeElement
    const box = panel.current
    field.current!.focus()
    return () => returnKeyboard(holder, box)
  }, [panel])
  // Name and workspace are searched as one text, so a query can match on either of them.
  const choices = useMemo(() => {
    const matches = wordSearch(query)
    return sessions
      .filter(({ session, workspace }) => matches(`${session.name} ${workspace.name}`))
      .slice(0, MAX_CHOICES)
  }, [sessions, query])
  const pick = (id: string) => {
    onClose()
    onPick(id)
  }
  const handleKey = (event: KeyboardEvent) => {
    // Enter during composition only confirms the text of an input method and must not pick.
    // Without a match the key is left alone; otherwise it takes the first session in the list.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || !choices[0]) return
    event.preventDefault()
    pick(choices[0].session.id)
  }
  return (
    <div ref={panel} className={styles.picker} role="dialog" aria-label="Pick the session in the middle">
      <TextField
        ref={field}
        size="small"
        placeholder="Session or workspace name"
        aria-label="Find a session to put in the middle"
        value={query}
        onChange={event => setQuery(event.target.value)}
        onKeyDown={handleKey}
      />
      <div className={styles.choices}>
        {choices.map(entry => (
          <SessionChoice
            key={entry.session.id}
            entry={entry}
            aria-current={entry.session.id === centerId}
            onClick={() => pick(entry.session.id)}
          />
        ))}
        {choices.length === 0 && <p className={styles.none}>No session matches.</p>}
      </div>
    </div>
  )
}
