import { X } from 'lucide-react'
import { type KeyboardEvent, useRef, useState } from 'react'
import type { SessionLabels } from '../../../../shared/records/labels'
import {
  SESSION_WORK_ROLE_HINTS,
  SESSION_WORK_ROLE_LABELS,
  SESSION_WORK_ROLES,
} from '../../../../shared/records/session-roles'
import { MAX_TAGS_PER_SESSION, normalizeTags, splitTagInput } from '../../../../shared/records/tags'
import { Button } from '../../ui/button'
import { FieldNote } from '../../ui/field'
import { Dialog, DialogButtons, DialogTitle } from '../../ui/layers/dialog'
import { SessionRoleIcon } from '../../ui/marks/session-role-icon'
import styles from './labels.module.css'

const SUGGESTION_COUNT = 8

interface SessionLabelsDialogProps {
  sessionName: string
  labels: SessionLabels
  /** Tags of other sessions. */
  knownTags: readonly string[]
  /** Answers whether they are saved. */
  onSave(labels: SessionLabels): Promise<boolean>
  onCancel(): void
}

/** What a session is for, and words to find it by. */
export function SessionLabelsDialog(props: SessionLabelsDialogProps) {
  const { sessionName, knownTags, onSave, onCancel } = props
  const [{ role, tags }, setLabels] = useState(props.labels)
  const change = (part: Partial<SessionLabels>) => setLabels(labels => ({ ...labels, ...part }))
  const [typed, setTyped] = useState('')
  const [isSaving, setIsSaving] = useState(false)
  const [hasFailed, setHasFailed] = useState(false)

  const withTyped = () => normalizeTags([...tags, ...splitTagInput(typed)])
  const save = async () => {
    if (isSaving) return
    const all = withTyped()
    change({ tags: all })
    setTyped('')
    setHasFailed(false)
    setIsSaving(true)
    const isSaved = await onSave({ role, tags: all }).catch(error => {
      console.error('[sidebar] role and tags could not be saved:', error)
      return false
    })
    setIsSaving(false)
    setHasFailed(!isSaved)
  }
  return (
    <Dialog label="Role and tags" width={384} onDismiss={onCancel}>
      <DialogTitle>
        <span className={styles.title} title={sessionName}>
          Role and tags — {sessionName}
        </span>
      </DialogTitle>
      <h3 className={styles.caption}>Role</h3>
      <div role="radiogroup" aria-label="Role" className={styles.roles}>
        {SESSION_WORK_ROLES.map(each => (
          <RoleButton
            key={each}
            isChosen={each === role}
            title={SESSION_WORK_ROLE_HINTS[each]}
            onChoose={() => change({ role: each })}
          >
            <SessionRoleIcon role={each} />
            {SESSION_WORK_ROLE_LABELS[each]}
          </RoleButton>
        ))}
        <RoleButton isChosen={role === null} title="No role" onChoose={() => change({ role: null })}>
          None
        </RoleButton>
      </div>
      <h3 className={styles.caption}>Tags</h3>
      <TagField
        tags={tags}
        typed={typed}
        onType={setTyped}
        onChange={tags => change({ tags })}
        onEnter={() => {
          if (!typed.trim()) return void save()
          change({ tags: withTyped() })
          setTyped('')
        }}
      />
      <Suggestions
        known={knownTags}
        tags={tags}
        onPick={tag => change({ tags: normalizeTags([...tags, tag]) })}
      />
      <DialogButtons
        note={hasFailed && <FieldNote isProblem>Could not save — the session may have closed.</FieldNote>}
      >
        <Button onClick={onCancel}>Cancel</Button>
        <Button kind="primary" disabled={isSaving} onClick={save}>
          Save
        </Button>
      </DialogButtons>
    </Dialog>
  )
}

interface RoleButtonProps {
  isChosen: boolean
  title: string
  onChoose(): void
  children: React.ReactNode
}

const RoleButton = ({ isChosen, title, onChoose, children }: RoleButtonProps) => (
  // biome-ignore lint/a11y/useSemanticElements: an input can't hold an icon
  <button
    type="button"
    role="radio"
    aria-checked={isChosen}
    className={styles.role}
    title={title}
    onClick={onChoose}
  >
    {children}
  </button>
)

interface TagFieldProps {
  tags: readonly string[]
  /** What is not a tag yet. */
  typed: string
  onType(text: string): void
  onChange(tags: string[]): void
  onEnter(): void
}

/** A comma ends a tag, also in what is pasted. */
function TagField({ tags, typed, onType, onChange, onEnter }: TagFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const isFull = tags.length >= MAX_TAGS_PER_SESSION
  const change = (text: string) => {
    const lastComma = text.lastIndexOf(',')
    if (lastComma >= 0) onChange(normalizeTags([...tags, ...splitTagInput(text.slice(0, lastComma))]))
    onType(text.slice(lastComma + 1))
  }
  const handleKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') {
      event.preventDefault()
      onEnter()
    } else if (event.key === 'Backspace' && typed === '') onChange(tags.slice(0, -1))
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the tags is one on the field
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div className={styles.tags} onClick={() => field.current!.focus()}>
      {tags.map(tag => (
        <span key={tag} className={styles.tag}>
          <span className="truncate">{tag}</span>
          <button
            type="button"
            className={styles.remove}
            aria-label={`Remove ${tag}`}
            title={`Remove ${tag}`}
            onClick={() => onChange(tags.filter(other => other !== tag))}
          >
            <X size={12} />
          </button>
        </span>
      ))}
      <input
        ref={field}
        data-autofocus
        aria-label="Tags"
        spellCheck={false}
        autoComplete="off"
        disabled={isFull}
        placeholder={
          isFull ? `Up to ${MAX_TAGS_PER_SESSION} tags` : tags.length === 0 ? 'Add a tag…' : undefined
        }
        value={typed}
        onChange={event => change(event.target.value)}
        onKeyDown={handleKey}
      />
    </div>
  )
}

interface SuggestionsProps {
  known: readonly string[]
  tags: readonly string[]
  onPick(tag: string): void
}

function Suggestions({ known, tags, onPick }: SuggestionsProps) {
  const own = new Set(tags.map(tag => tag.toLowerCase()))
  const others = known.filter(tag => !own.has(tag.toLowerCase())).slice(0, SUGGESTION_COUNT)
  if (others.length === 0 || tags.length >= MAX_TAGS_PER_SESSION) return null
  return (
    <p className={styles.suggestions}>
      Used elsewhere:
      {others.map(tag => (
        <button key={tag} type="button" className={styles.suggestion} onClick={() => onPick(tag)}>
          #{tag}
        </button>
      ))}
    </p>
  )
}
