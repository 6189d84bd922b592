/*
 * Draws the page for worktrees: the folder they are stored in, and a note on what deleting one
 * removes. The path is read from the edited copy and changed through one function, which both the
 * field and the reset button call. Nothing is written from here; the dialog does that on Save.
 */
import { Button } from '../../ui/button'
import { FieldNote } from '../../ui/field'
import { FolderField } from '../folder-field'
import { BlockTitle, Lead, PageTitle, Setting, Tip } from '../rows'
import type { SectionProps } from '../section'
import styles from './source-control.module.css'

/** Where worktrees are made. */
export function GitSection({ settings, change }: SectionProps) {
  // An empty path takes the key out of the settings, which then stands for the default place
  // beside the workspace. "/trees" is stored as it is. The reset button is drawn only while a path
  // is set.
  const store = (path: string) =>
    change(({ worktreePath: _, ...others }) => (path ? { ...others, worktreePath: path } : others))
  return (
    <>
      <PageTitle>Git Worktree Settings</PageTitle>
      <Lead>Configure local Git worktree storage location</Lead>
      <Setting name="Worktree Storage Path">
        <FolderField
          label="Worktree Storage Path"
          placeholder="Leave empty for default (next to workspace)"
          path={settings.worktreePath ?? ''}
          onChange={store}
        />
        <div className={styles.places}>
          <FieldNote>
            Default: <code>{'<workspace>/../<name>-worktrees/<branch>'}</code>
          </FieldNote>
          <FieldNote>
            Custom: <code>{'<custom-path>/<workspace-name>/<branch>'}</code>
          </FieldNote>
        </div>
        {settings.worktreePath && (
          <Button kind="quiet" size="small" className={styles.reset} onClick={() => store('')}>
            Reset to default path
          </Button>
        )}
      </Setting>
      <BlockTitle>Worktree Deletion Options</BlockTitle>
      <Lead>Configure what happens when deleting a worktree</Lead>
      <Tip label="Note">
        Deleting a worktree removes the local directory and git worktree metadata. The local branch is also
        deleted by default. Remote branches on GitHub are not affected.
      </Tip>
    </>
  )
}
