/*
 * Shows a name as plain text or, given a rename handler, as a button that turns into a field. A
 * typed name is shown at once, ahead of the `name` prop, and gives way when that prop changes or
 * the rename fails.
 */
import { useEffect, useRef, useState } from 'react'
import { threadDisplayName } from '../../../../shared/conversation/threads'
import { NameField } from '../../ui/rows/name-field'
import styles from './thread-panel.module.css'

interface ThreadNameProps {
  name: string
  /** Answers whether it has the new name. */
  onRename?(name: string): Promise<boolean>
}

/** A thread's name; pressed, it can be written anew. */
export function ThreadName({ name, onRename }: ThreadNameProps) {
  const [isEditing, setIsEditing] = useState(false)
  /** Shown until the session has it. */
  const [wanted, setWanted] = useState<string | null>(null)
  const given = useRef(name)
  useEffect(() => {
    if (given.current !== name) setWanted(null)
    given.current = name
  }, [name])
  const shown = wanted ?? name

  if (!onRename) {
    return (
      <span className={`truncate ${styles.name}`} title={name}>
        {threadDisplayName(name)}
      </span>
    )
  }
  const finish = async (typed: string | null) => {
    setIsEditing(false)
    const next = typed?.trim()
    // Null, blank or unchanged text ends the editing without asking for a rename.
    if (!next || next === name) return
    setWanted(next)
    // A rejected promise counts as a refusal, so the name from the prop comes back.
    const isRenamed = await onRename(next).catch(() => false)
    if (!isRenamed) setWanted(null)
  }
  if (isEditing) return <NameField name={shown} label="Thread name" onFinish={finish} />
  return (
    <button
      type="button"
      className={`truncate ${styles.name}`}
      title={`${shown} — click to rename`}
      onClick={() => setIsEditing(true)}
    >
      {threadDisplayName(shown)}
    </button>
  )
}
