import type { AppSettings } from '../../../shared/records/settings'
import type { CustomTemplate } from '../../../shared/records/workspaces'

/** What each page of the settings is given. */
export interface SectionProps {
  /** The copy that the dialog edits, and stores when the person saves. */
  settings: AppSettings
  change(edit: (settings: AppSettings) => AppSettings): void
  /** Likewise; null when they could not be read. */
  templates: readonly CustomTemplate[] | null
  changeTemplates(edit: (templates: readonly CustomTemplate[]) => readonly CustomTemplate[]): void
  /** Takes in what a page has stored by itself. It is no edit: Save doesn't write it again, and Cancel leaves it. */
  noteStored(part: Partial<AppSettings>): void
  /** Saves one more edit together with all others, and closes the dialog. When it answers false, the dialog says why. */
  saveWith(edit: (settings: AppSettings) => AppSettings): Promise<boolean>
  /** Closes the dialog, unless something in it waits to be saved. Answers whether it did. */
  closeIfSaved(): boolean
}
