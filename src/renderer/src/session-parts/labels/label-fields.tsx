/*
 * Holds the editors for a session's role and tags, and the table by which the dialog finds them.
 * An editor reports its changes upward through onChange, and the dialog gathers them until it
 * saves. The role editor is steered wholly by the value passed in, whereas the tags editor keeps
 * its own list and the unfinished word, and passes up both joined into one list.
 */
import { X } from 'lucide-react'
import { type FC, type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import type { LabelName, SessionLabels } from '../../../../shared/records/labels'
import {
  SESSION_WORK_ROLE_HINTS,
  SESSION_WORK_ROLE_LABELS,
  SESSION_WORK_ROLES,
} from '../../../../shared/records/session-roles'
import { MAX_TAGS_PER_SESSION, normalizeTags, splitTagInput } from '../../../../shared/records/tags'
import { SessionRoleIcon } from '../../ui/marks/session-role-icon'
import styles from './labels.module.css'

const SUGGESTION_COUNT = 8

interface LabelFieldProps<Value> {
  /** As it was when the dialog opened; the field keeps what becomes of it. */
  value: Value
  /** Hears of every change, also of a word that isn't finished. */
  onChange(value: Value): void
  /** Tags of other sessions. */
  knownTags: readonly string[]
  /** Saves all. */
  onEnter(): void
}

/** Where each label is written, in the order of the dialog. */
export const LABEL_FIELDS: {
  /**
   * The mapped type ties a name to an editor of that label's own value, and a label added to
   * LabelName won't compile until it has an entry here.
   */
  readonly [Name in LabelName]: { caption: string; Field: FC<LabelFieldProps<SessionLabels[Name]>> }
} = {
  role: { caption: 'Role', Field: RoleField },
  tags: { caption: 'Tags', Field: TagsField },
}

/**
 * Null is a choice of its own, shown by the None button, and not a missing value. Enter isn't
 * handled here, so onEnter is left out.
 */
function RoleField({ value, onChange }: LabelFieldProps<SessionLabels['role']>) {
  return (
    <div role="radiogroup" aria-label="Role" className={styles.roles}>
      {SESSION_WORK_ROLES.map(each => (
        <RoleButton
          key={each}
          isChosen={each === value}
          title={SESSION_WORK_ROLE_HINTS[each]}
          onChoose={() => onChange(each)}
        >
          <SessionRoleIcon role={each} />
          {SESSION_WORK_ROLE_LABELS[each]}
        </RoleButton>
      ))}
      <RoleButton isChosen={value === null} title="No role" onChoose={() => onChange(null)}>
        None
      </RoleButton>
    </div>
  )
}

interface RoleButtonProps {
  isChosen: boolean
  title: string
  onChoose(): void
  children: ReactNode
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

/** A comma ends a tag, also in what is pasted. */
function TagsField({ value, onChange, knownTags, onEnter }: LabelFieldProps<SessionLabels['tags']>) {
  const field = useRef<HTMLInputElement>(null)
  // Read from value on the first render only. What comes back through value later already contains
  // the unfinished word, so following it would turn half a word into a tag at every keystroke.
  const [tags, setTags] = useState<readonly string[]>(value)
  const [typed, setTyped] = useState('')
  // At the limit the input is disabled, so room is made with the remove buttons.
  const isFull = tags.length >= MAX_TAGS_PER_SESSION
  // The one way to alter tags or typed, which keeps the parent in step. It counts the unfinished
  // word as a tag, so a press on Save doesn't lose a word that was never ended with a comma or
  // Enter.
  const change = (tags: readonly string[], typed: string) => {
    setTags(tags)
    setTyped(typed)
    onChange(normalizeTags([...tags, ...splitTagInput(typed)]))
  }
  // What stands before the last comma becomes tags, the rest stays in the input: 'cart, pri' adds
  // cart and leaves ' pri'. Without a comma lastIndexOf gives -1; Math.max turns that into an
  // empty slice, where slice(0, -1) would take all but the last character as finished, and
  // slice(-1 + 1) keeps the whole text.
  const type = (text: string) => {
    const lastComma = text.lastIndexOf(',')
    const finished = splitTagInput(text.slice(0, Math.max(0, lastComma)))
    change(finished.length > 0 ? normalizeTags([...tags, ...finished]) : tags, text.slice(lastComma + 1))
  }
  const handleKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter confirms its characters and must neither end a tag
    // nor save.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') {
      event.preventDefault()
      // The first Enter ends the word, the next one, on an empty or blank input, saves the dialog.
      if (typed.trim()) change(normalizeTags([...tags, ...splitTagInput(typed)]), '')
      else onEnter()
    } else if (event.key === 'Backspace' && typed === '') change(tags.slice(0, -1), '')
  }
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press beside the tags is one on the field */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div className={styles.tags} onClick={() => field.current!.focus()}>
        {tags.map(tag => (
          <span key={tag} className={styles.tag}>
            <span className="truncate">{tag}</span>
            <button
              type="button"
              className={styles.remove}
              aria-label={`Remove ${tag}`}
              title={`Remove ${tag}`}
              onClick={() =>
                change(
                  tags.filter(other => other !== tag),
                  typed,
                )
              }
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
          onChange={event => type(event.target.value)}
          onKeyDown={handleKey}
        />
      </div>
      <Suggestions
        known={knownTags}
        tags={tags}
        onPick={tag => change(normalizeTags([...tags, tag]), typed)}
      />
    </>
  )
}

interface SuggestionsProps {
  known: readonly string[]
  tags: readonly string[]
  onPick(tag: string): void
}

function Suggestions({ known, tags, onPick }: SuggestionsProps) {
  // Compared without regard to case: a session tagged Cart isn't offered cart. The filter runs
  // before the cut, so tags it already has don't use up any of the eight places.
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
