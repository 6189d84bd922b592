/*
 * Shows the dialog in which one template is edited. The fields write into a single draft, which
 * reaches the caller through onSave only once the form is submitted with a name. A logo is read
 * while the other fields stay usable, so a save pressed meanwhile waits for it. If the logo then
 * turns out to be unreadable, the waiting save is dropped and the dialog stays open with the
 * reason.
 */
import { MessageSquare, SquareTerminal, X } from 'lucide-react'
import { type ReactNode, type SubmitEvent, useEffect, useState } from 'react'
import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { trimName } from '../../../../shared/text/clean-line'
import { getTemplateIcon } from '../../session-parts/marks/template-icon'
import { Button, IconButton } from '../../ui/button'
import { SegmentGroup, Segments } from '../../ui/choices'
import { FieldNote, TextField } from '../../ui/field'
import { Dialog, DialogButtons, DialogTitle } from '../../ui/layers/dialog'
import { readTemplateLogo } from './read-logo'
import { TemplateLogoField } from './template-logo-field'
import styles from './templates.module.css'

/**
 * The keys are what a template stores as its icon and what getTemplateIcon is asked for; the
 * values are only titles for the buttons.
 */
const ICONS = { terminal: 'Terminal', code: 'Code', play: 'Play', package: 'Package', git: 'Git' }
/**
 * The fixed types let the values fit the choice of 'terminal' or 'chat'. Choosing Terminal clears
 * openIn instead of storing the word, and whatever isn't 'chat' is shown as Terminal.
 */
const VIEWS = [
  { value: 'terminal', label: 'Terminal', icon: <SquareTerminal size={14} /> },
  { value: 'chat', label: 'Chat', icon: <MessageSquare size={14} /> },
] as const

interface TemplateEditorProps {
  /** As it was when the editing began. */
  template: CustomTemplate
  /**
   * Changes the title and whether the name is selected on focus; saving goes the same way for
   * both.
   */
  isNew: boolean
  /**
   * Gets the whole draft, with the name as it was typed: trimName only decides whether it may be
   * saved.
   */
  onSave(template: CustomTemplate): void
  onClose(): void
}

export function TemplateEditor({ template, isNew, onSave, onClose }: TemplateEditorProps) {
  // Taken from the template on the first render only, so a later change of that prop doesn't
  // overwrite what is being typed.
  const [draft, setDraft] = useState(template)
  const [isReading, setIsReading] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  // Merges into the newest draft, not the one of this render. A logo that arrives seconds later
  // would otherwise undo what was typed while it was read.
  const change = (part: Partial<CustomTemplate>) => setDraft(draft => ({ ...draft, ...part }))

  // Needs no catch of its own, as readTemplateLogo answers a failed reading with a problem.
  const readLogo = async (file: File) => {
    setIsReading(true)
    const reading = await readTemplateLogo(file)
    // React applies this together with the changes below. The effect therefore sees a draft that
    // has the logo already, or a save that was taken back.
    setIsReading(false)
    if ('logo' in reading) {
      change({ logo: reading.logo })
      setProblem(null)
    } else {
      setProblem(reading.problem)
      // Takes back a save that was waiting for this logo, which also enables the button again.
      setIsSaving(false)
    }
  }
  // Only notes the wish to save; the effect below does it, at once or when the logo has been read.
  const save = (event: SubmitEvent) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    if (trimName(draft.name)) setIsSaving(true)
  }
  // The logo that is being read belongs to it.
  const isReady = isSaving && !isReading
  // biome-ignore lint/correctness/useExhaustiveDependencies: as it stands when nothing is waited for any more
  useEffect(() => {
    // Pressed during a reading, isSaving is true but isReady stays false; when the logo arrives
    // isReady turns true and this runs once. With the draft as a dependency, it would save again
    // at each change made before the dialog is gone.
    if (isReady) onSave(draft)
  }, [isReady])

  const title = isNew ? 'New Template' : 'Edit Template'
  return (
    <Dialog label={title} width={500} className={styles.editor} ignoresPressBeside onDismiss={onClose}>
      <form onSubmit={save}>
        <header className={styles.head}>
          <DialogTitle>{title}</DialogTitle>
          <IconButton title="Close" onClick={onClose}>
            <X size={16} />
          </IconButton>
        </header>
        <Labelled label="Template Name">
          <TextField
            placeholder="e.g., Claude Code, npm dev"
            value={draft.name}
            // The name that it begins with gives way.
            onFocus={({ target }) => isNew && target.select()}
            onChange={({ target }) => change({ name: target.value })}
          />
        </Labelled>
        <Labelled label="Description (optional)">
          <TextField
            placeholder="Brief description"
            value={draft.description ?? ''}
            onChange={({ target }) => change({ description: target.value })}
          />
        </Labelled>
        <Labelled label="Command" note="Command will be executed when terminal is created">
          <TextField
            className={styles.command}
            placeholder="e.g., claude, npm run dev, pnpm dev"
            value={draft.command}
            onChange={({ target }) => change({ command: target.value })}
          />
        </Labelled>
        <div className={styles.choices}>
          <div className={styles.part}>
            <span className={styles.label}>Icon</span>
            <SegmentGroup label="Icon">
              {Object.entries(ICONS).map(([icon, label]) => {
                // Needs a capital letter, or JSX would take it for an HTML tag.
                const Icon = getTemplateIcon(icon)
                // Being of the type "button" keeps a click on an icon from submitting the form.
                return (
                  <button
                    key={icon}
                    type="button"
                    title={label}
                    aria-label={label}
                    aria-pressed={icon === draft.icon}
                    onClick={() => change({ icon })}
                  >
                    <Icon size={16} />
                  </button>
                )
              })}
            </SegmentGroup>
          </div>
          <div className={styles.part}>
            <span className={styles.label}>Open in</span>
            <Segments<'terminal' | 'chat'>
              label="Open in"
              choices={VIEWS}
              value={draft.openIn === 'chat' ? 'chat' : 'terminal'}
              onChange={view => change({ openIn: view === 'chat' ? view : undefined })}
            />
          </div>
        </div>
        <FieldNote>
          How a new session from this template first shows. Sessions that already exist keep their view.
          Applies to templates that start Claude Code or Codex.
        </FieldNote>
        <TemplateLogoField
          logo={draft.logo}
          isReading={isReading}
          problem={problem}
          onPick={readLogo}
          onRemove={() => {
            // Without a logo the list of templates shows the chosen icon again.
            change({ logo: undefined })
            setProblem(null)
          }}
        />
        <DialogButtons>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" kind="primary" disabled={!trimName(draft.name) || isSaving}>
            Save Template
          </Button>
        </DialogButtons>
      </form>
    </Dialog>
  )
}

/**
 * A label around its field names it and passes clicks on to it without an id.
 */
const Labelled = ({ label, note, children }: { label: string; note?: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the field stands in it
  <label className={styles.part}>
    <span className={styles.label}>{label}</span>
    {children}
    {note && <FieldNote>{note}</FieldNote>}
  </label>
)
