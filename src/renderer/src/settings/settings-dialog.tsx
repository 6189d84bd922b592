/*
 * Shows the settings while an opening is set, and edits a copy of them until Save. On mounting,
 * the stored settings and templates are read into two copies: one stays as the measure of what is
 * stored, the other takes the edits of the pages. Save hands both to the writing functions, which
 * can tell from them what changed, and closes the dialog only after the last write. The current
 * place decides which page is drawn and which row is revealed on it.
 */
import { X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { AppSettings } from '../../../shared/records/settings'
import type { CustomTemplate } from '../../../shared/records/workspaces'
import { changeSettings, handleSaveSettings, saveLoopDetection } from '../model/edits/settings'
import { effectiveShortcuts } from '../shortcuts/bindings'
import { matchShortcut } from '../shortcuts/platform-keys'
import { Boundary } from '../ui/boundary'
import { Button, IconButton } from '../ui/button'
import { Dialog } from '../ui/layers/dialog'
import { type Category, findCategory } from './categories'
import { closeSettings, useSettingsOpening } from './open-settings'
import { revealSoon } from './search/reveal'
import { SEARCH_KEY, SettingsNav } from './search/settings-nav'
import type { SectionProps } from './section'
import styles from './settings-dialog.module.css'
import { VersionLine } from './version/version-line'

export function SettingsDialog() {
  const opening = useSettingsOpening()
  if (!opening) return null
  return (
    // Each begins with what is stored then.
    <Boundary key={opening.number}>
      <OpenDialog {...opening} />
    </Boundary>
  )
}

interface Records {
  settings: AppSettings
  /** What could not be read is neither shown nor written. */
  templates: readonly CustomTemplate[] | null
}

/**
 * Both copies start as the same object. Edits replace the edited one with new objects and never
 * change it in place, or the opened one would change along with it.
 */
interface Copies {
  /** What was stored when the dialog opened, and what its pages have stored since. */
  opened: Records
  edited: Records
}

/**
 * The category and title count only as the first place; afterwards the side column sets it. A new
 * opening has another number, and so another key, and mounts this afresh.
 */
function OpenDialog({ category, title }: { category: string; title?: string }) {
  const [place, setPlace] = useState<Place>({ category: findCategory(category), title })
  const [query, setQuery] = useState('')
  const [copies, setCopies] = useState<Copies | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  const search = useRef<HTMLInputElement>(null)
  const page = useRef<HTMLDivElement>(null)

  // A failure to read the templates is turned into null here, so the settings can still be shown
  // and edited. If the settings themselves can't be read, no copies are set: no page is drawn and
  // Save stays disabled.
  useEffect(() => {
    const templates = window.api.getTemplates().catch(error => {
      setProblem(`The templates could not be read: ${error.message}`)
      return null
    })
    Promise.all([readForEditing(), templates]).then(
      ([settings, templates]) => {
        const opened = { settings, templates }
        setCopies({ opened, edited: opened })
      },
      error => setProblem(`The settings could not be read: ${error.message}`),
    )
  }, [])
  // Every pick makes a new place object, so this runs even when the same row is picked twice.
  // Scrolling to the top comes first, since revealing a row scrolls again.
  useEffect(() => {
    page.current?.scrollTo(0, 0)
    // What had it went with the page before.
    if (document.activeElement === document.body) page.current?.focus()
    // The page may not be drawn yet, as the copies are still being read at first, hence the
    // repeated tries. Their stop function is returned as the cleanup, so a new pick ends the
    // search for the former row.
    if (place.title) return revealSoon(page.current!, place.title)
  }, [place])

  // Answers whether the press was used up. Escape in the search field clears the query first; only
  // with the field already empty is the press passed on.
  const takeKey = (press: KeyboardEvent) => {
    if (matchShortcut(press, SEARCH_KEY)) {
      search.current?.focus()
      search.current?.select()
    } else if (press.key === 'Escape' && !press.isComposing && press.target === search.current && query)
      setQuery('')
    else return false
    return true
  }
  /** Some fields store what is typed once the keyboard leaves them, and no press takes it away. */
  const takeTyped = () => {
    const field = document.activeElement
    if (field instanceof HTMLInputElement && page.current?.contains(field)) field.blur()
  }
  // The writes run one after another, and a failed one keeps those after it from starting. What
  // was written before it stays written; the dialog remains open with the edits and the reason.
  // After success the saving flag is left set, since the dialog closes.
  const save = async ({ opened, edited }: Copies) => {
    takeTyped()
    setIsSaving(true)
    setProblem(null)
    try {
      await handleSaveSettings(edited.settings, opened.settings)
      // Templates that could not be read are null in both copies and so never differ. Only
      // changeTemplates makes them differ, and it needs a list, so there is one here.
      if (edited.templates !== opened.templates) await window.api.saveTemplates([...edited.templates!])
      await saveLoopDetection(edited.settings, opened.settings)
      closeSettings()
      return true
    } catch (error) {
      console.error('[Settings] Saving failed:', error)
      setProblem(`Not everything could be saved: ${(error as Error).message}`)
      setIsSaving(false)
      return false
    }
  }
  // Edits work on the newest copies, not on those of the last drawing, so several in a row build
  // on each other.
  const change = (edit: (settings: AppSettings) => AppSettings) =>
    setCopies(copies => copies && { ...copies, edited: withSettings(copies.edited, edit) })
  // The part goes into both copies, so it makes no difference between them, while unsaved edits to
  // other settings stay. The merge is shallow: a nested object in the part replaces the whole
  // former one.
  const noteStored = (part: Partial<AppSettings>) => {
    const add = (settings: AppSettings) => ({ ...settings, ...part })
    setCopies(
      copies =>
        copies && { opened: withSettings(copies.opened, add), edited: withSettings(copies.edited, add) },
    )
  }
  const changeTemplates: SectionProps['changeTemplates'] = edit =>
    setCopies(copies => {
      // With no copies yet, or templates that could not be read, the edit is dropped and the state
      // stays the same object.
      const templates = copies?.edited.templates
      return templates ? { ...copies, edited: { ...copies.edited, templates: edit(templates) } } : copies
    })

  const { Section, id } = place.category
  return (
    <Dialog
      label="Settings"
      className={styles.dialog}
      ignoresPressBeside
      onKey={takeKey}
      onDismiss={closeSettings}
    >
      <SettingsNav
        field={search}
        query={query}
        onQuery={setQuery}
        active={place.category}
        shortcuts={effectiveShortcuts(copies?.edited.settings.keyboard?.shortcuts)}
        onOpen={(category, title) => {
          // This must come before the change of place: with another page the field is removed, and
          // what was typed in it has to reach the edited copy first.
          takeTyped()
          setPlace({ category, title })
        }}
      >
        <VersionLine />
      </SettingsNav>
      <IconButton className={styles.close} title="Close" onClick={closeSettings}>
        <X size={16} />
      </IconButton>
      <div ref={page} className={styles.page} tabIndex={-1}>
        {copies && (
          <Section
            key={id}
            {...copies.edited}
            change={change}
            changeTemplates={changeTemplates}
            noteStored={noteStored}
            saveWith={edit => save({ ...copies, edited: withSettings(copies.edited, edit) })}
            closeIfSaved={() => {
              // Compared by content, because each edit makes new objects. A stored number changed
              // from 14 to 16 and back to 14 counts as saved.
              const isSaved = JSON.stringify(copies.edited) === JSON.stringify(copies.opened)
              if (isSaved) closeSettings()
              return isSaved
            }}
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

/** A page, and the row on it that was asked for. Picked again, it is shown again. */
interface Place {
  category: Category
  title?: string
}

/**
 * The templates keep their identity here, which lets saving tell by a plain comparison whether
 * they were edited.
 */
const withSettings = (records: Records, edit: (settings: AppSettings) => AppSettings): Records => ({
  ...records,
  settings: edit(records.settings),
})

/** A blank at either end of the editor's command would keep it from being found. */
async function readForEditing(): Promise<AppSettings> {
  const stored = await window.api.getSettings()
  if (stored.customEditorPath === stored.customEditorPath?.trim()) return stored
  console.log('[Settings] Auto-fixed custom editor path whitespace')
  // The dialog doesn't wait for this write. It goes on with a tidy copy of its own, and a failure
  // is only logged.
  changeSettings(withTidyEditorCommand).catch(error => console.error('[Settings] Saving failed:', error))
  return withTidyEditorCommand(stored)
}

/**
 * " code " becomes "code". A command of nothing but blanks is left out altogether, so the settings
 * then have no such key.
 */
function withTidyEditorCommand({ customEditorPath, ...settings }: AppSettings): AppSettings {
  const command = customEditorPath?.trim()
  return command ? { ...settings, customEditorPath: command } : settings
}
