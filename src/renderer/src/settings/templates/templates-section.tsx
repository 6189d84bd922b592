/*
 * Lists the terminal templates and lets them be added, edited, deleted and put in order. Each
 * change goes through changeTemplates as a function from the current list to the next, so it
 * builds on the newest state. Adding and editing share one dialog, which is open while a template
 * is held in state. Whether that template is new is told by its id being absent from the list.
 */
import { Plus, Settings, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { getTemplateIcon, LogoPicture } from '../../session-parts/marks/template-icon'
import { effectiveShortcuts } from '../../shortcuts/bindings'
import { formatBinding } from '../../shortcuts/format'
import { Button, IconButton } from '../../ui/button'
import { Key } from '../../ui/marks/labels'
import { useOnePress } from '../../ui/one-press'
import { inNextRow, useKeptKeyboard } from '../../ui/rows/kept-keyboard'
import { withMoved } from '../../ui/rows/place'
import { ReorderGrip, ReorderList } from '../../ui/rows/reorder-list'
import { Lead, PageTitle } from '../rows'
import type { SectionProps } from '../section'
import { TemplateEditor } from './template-editor'
import styles from './templates.module.css'

/** New Tab is followed by one digit. */
const MOST_WITH_KEYS = 9

/**
 * The fresh id is in no list yet, which makes the editor call it new and the save append it.
 * Nothing is stored until then, so Cancel leaves no trace.
 */
const newTemplate = (): CustomTemplate => ({
  id: crypto.randomUUID(),
  name: 'New Template',
  icon: 'terminal',
  description: '',
  command: '',
})

/** What new sessions can be started from. */
export function TemplatesSection({ settings, templates, changeTemplates }: SectionProps) {
  // The template in the dialog, or null while that is closed.
  const [edited, setEdited] = useState<CustomTemplate | null>(null)
  // The selector finds the rows by the attribute that TemplateRow sets on its outermost element.
  const keyboard = useKeptKeyboard(inNextRow('[data-template]', 'first'))
  // The next one comes under the pointer.
  const onePress = useOnePress<HTMLDivElement>()
  // A binding without a code leaves the rows without key labels.
  const newTab = effectiveShortcuts(settings.keyboard?.shortcuts).newSession
  // Has to stay below the hooks, which React needs in the same order on every render. An empty
  // list goes past it and gets its own text.
  if (!templates) return <PageTitle>Terminal Templates</PageTitle>

  // Serves new and edited templates alike.
  const save = (template: CustomTemplate) => {
    changeTemplates(templates => {
      // Looked up by id in the current list, because the order may have changed since the dialog
      // was opened.
      const index = templates.findIndex(({ id }) => id === template.id)
      // An unknown id is appended, a known one replaced in its place. Both give a new array and
      // leave the old one as it was.
      return index < 0 ? [...templates, template] : templates.with(index, template)
    })
    // Takes the editor away, and its state with it.
    setEdited(null)
  }
  return (
    <>
      <div className={styles.title}>
        <PageTitle>Terminal Templates</PageTitle>
        <Button icon={<Plus size={14} />} onClick={() => setEdited(newTemplate())}>
          Add Template
        </Button>
      </div>
      <Lead>Create custom terminal templates with preset commands</Lead>
      {templates.length === 0 && (
        <p className={styles.none}>No templates yet. Click "Add Template" to create one.</p>
      )}
      <div className={styles.list} tabIndex={-1} {...keyboard} {...onePress}>
        <ReorderList items={templates} onReorder={order => changeTemplates(() => order)}>
          {template => {
            // Counts from 0 while the keys count from 1: index 0 gets +1, index 8 gets +9, and
            // from index 9 on there is no label.
            const index = templates.indexOf(template)
            // A step past either end changes nothing, since there is no template there: with three
            // of them, index 2 and a step of 1 look for templates[3], which is undefined.
            return (
              <TemplateRow
                template={template}
                keys={newTab.code && index < MOST_WITH_KEYS ? `${formatBinding(newTab)}+${index + 1}` : null}
                onStep={by =>
                  changeTemplates(templates =>
                    templates[index + by] ? withMoved(templates, index, index + by) : templates,
                  )
                }
                onEdit={() => setEdited(template)}
                onDelete={() =>
                  changeTemplates(templates => templates.filter(({ id }) => id !== template.id))
                }
              />
            )
          }}
        </ReorderList>
      </div>
      {edited && (
        <TemplateEditor
          template={edited}
          isNew={!templates.some(({ id }) => id === edited.id)}
          onSave={save}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  )
}

interface TemplateRowProps {
  template: CustomTemplate
  /** What opens a session from it. */
  keys: string | null
  /**
   * -1 moves the row towards the start of the list, 1 towards its end.
   */
  onStep(by: -1 | 1): void
  onEdit(): void
  onDelete(): void
}

function TemplateRow({ template, keys, onStep, onEdit, onDelete }: TemplateRowProps) {
  const { name, description, command, icon, logo } = template
  // Looked up for each row, but shown only if the template has no logo.
  const Icon = getTemplateIcon(icon)
  return (
    <div className={styles.template} data-template>
      <ReorderGrip
        title="Drag to reorder (↑ / ↓ on the keyboard)"
        label={`Move ${name} — drag, or press ↑ / ↓`}
        onStep={onStep}
      />
      <span className={styles.mark}>{logo ? <LogoPicture logo={logo} size={16} /> : <Icon size={16} />}</span>
      <div className={styles.text}>
        <b>{name}</b>
        {description && <span>{description}</span>}
        {command && <code>{command}</code>}
      </div>
      {keys && <Key>{keys}</Key>}
      <IconButton size="small" title="Edit" aria-label={`Edit ${name}`} onClick={onEdit}>
        <Settings size={14} />
      </IconButton>
      <IconButton size="small" title="Delete" aria-label={`Delete ${name}`} onClick={onDelete}>
        <Trash2 size={14} />
      </IconButton>
    </div>
  )
}
