import { X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { AppSettings } from '../../../shared/records/settings'
import { changeSettings, handleSaveSettings } from '../model/edits/settings'
import { Boundary } from '../ui/boundary'
import { Button, IconButton } from '../ui/button'
import { Dialog } from '../ui/layers/dialog'
import { CATEGORY_GROUPS, findCategory } from './categories'
import { closeSettings, useSettingsOpening } from './open-settings'
import styles from './settings-dialog.module.css'

export function SettingsDialog() {
  const opening = useSettingsOpening()
  if (!opening) return null
  return (
    // Each begins with what is stored then.
    <Boundary key={opening.number}>
      <OpenDialog category={opening.category} />
    </Boundary>
  )
}

interface Copies {
  /** What was stored when the dialog opened, and what its pages have stored since. */
  opened: AppSettings
  edited: AppSettings
}

function OpenDialog({ category }: { category: string }) {
  const [active, setActive] = useState(findCategory(category))
  const [copies, setCopies] = useState<Copies | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  const page = useRef<HTMLDivElement>(null)
  const open = (category: typeof active) => {
    setActive(category)
    page.current?.scrollTo(0, 0)
  }

  useEffect(() => {
    readForEditing().then(
      opened => setCopies({ opened, edited: opened }),
      error => setProblem(`The settings could not be read: ${error.message}`),
    )
  }, [])

  const save = async ({ opened, edited }: Copies) => {
    // What is being typed counts.
    if (document.activeElement instanceof HTMLInputElement) document.activeElement.blur()
    setIsSaving(true)
    setProblem(null)
    try {
      await handleSaveSettings(edited, opened)
      closeSettings()
      return true
    } catch (error) {
      console.error('[Settings] Saving failed:', error)
      setProblem(`Not everything could be saved: ${(error as Error).message}`)
      setIsSaving(false)
      return false
    }
  }
  const noteStored = (part: Partial<AppSettings>) =>
    setCopies(
      copies => copies && { opened: { ...copies.opened, ...part }, edited: { ...copies.edited, ...part } },
    )

  return (
    <Dialog label="Settings" className={styles.dialog} ignoresPressBeside onDismiss={closeSettings}>
      <nav className={styles.categories} aria-label="Categories">
        <h2>Settings</h2>
        {CATEGORY_GROUPS.map(({ label, categories }) => [
          <h3 key={label}>{label}</h3>,
          ...categories.map(one => (
            <button
              key={one.id}
              type="button"
              className={styles.category}
              aria-current={one === active ? 'page' : undefined}
              onClick={() => open(one)}
            >
              <one.Icon size={14} />
              {one.label}
            </button>
          )),
        ])}
      </nav>
      <IconButton className={styles.close} title="Close" onClick={closeSettings}>
        <X size={16} />
      </IconButton>
      <div ref={page} className={styles.page} tabIndex={-1} data-autofocus>
        {copies && (
          <active.Section
            key={active.id}
            settings={copies.edited}
            change={edit => setCopies(copies => copies && { ...copies, edited: edit(copies.edited) })}
            noteStored={noteStored}
            saveWith={edit => save({ ...copies, edited: edit(copies.edited) })}
          />
        )}
      </div>
      <footer className={styles.foot}>
        {problem && (
          <p className={styles.problem} role="alert">
            {problem}
          </p>
        )}
        <Button onClick={closeSettings}>Cancel</Button>
        <Button kind="primary" disabled={!copies || isSaving} onClick={() => copies && save(copies)}>
          Save
        </Button>
      </footer>
    </Dialog>
  )
}

/** A blank at either end of the editor's command would keep it from being found. */
async function readForEditing(): Promise<AppSettings> {
  const stored = await window.api.getSettings()
  if (stored.customEditorPath === stored.customEditorPath?.trim()) return stored
  console.log('[Settings] Auto-fixed custom editor path whitespace')
  changeSettings(withTidyEditorCommand).catch(error => console.error('[Settings] Saving failed:', error))
  return withTidyEditorCommand(stored)
}

function withTidyEditorCommand({ customEditorPath, ...settings }: AppSettings): AppSettings {
  const command = customEditorPath?.trim()
  return command ? { ...settings, customEditorPath: command } : settings
}
