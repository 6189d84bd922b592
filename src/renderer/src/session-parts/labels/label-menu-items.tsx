/*
 * Puts a session's role and tags into its menu. A role is saved straight from the submenu, while
 * tags need typing, so their item merely asks the labels host to open its dialog for this session.
 * Both go by the session passed in, so the marks and hints follow the stored labels and no state
 * is kept here.
 */
import { CircleDashed, Tag } from 'lucide-react'
import {
  SESSION_WORK_ROLE_HINTS,
  SESSION_WORK_ROLE_LABELS,
  SESSION_WORK_ROLES,
} from '../../../../shared/records/session-roles'
import type { SessionRole, TerminalSession } from '../../../../shared/records/workspaces'
import { handleSetSessionLabels } from '../../model/edits/sessions'
import { MenuItem, MenuRule, Submenu } from '../../ui/layers/menu'
import { SessionRoleIcon } from '../../ui/marks/session-role-icon'
import { requestEditSessionLabels } from './labels-host'

/** A session's role, to be changed at once, and the way to its tags. */
export function SessionLabelMenuItems({ session }: { session: TerminalSession }) {
  // A session without tags may lack the list, and the hint below needs its length.
  const { id, role, tags = [] } = session
  // The change names the role alone and no tags; null stands for no role. The promise is dropped
  // on purpose with void, so the menu doesn't wait for the outcome.
  const setRole = (role: SessionRole | null) => void handleSetSessionLabels(id, { role })
  // Shared by the None item and by the submenu itself while no role is set.
  const none = <CircleDashed size={14} />
  return (
    <>
      <Submenu
        icon={role ? <SessionRoleIcon role={role} /> : none}
        label="Role"
        title="What this session is for — shown as the row's icon"
        hint={role ? SESSION_WORK_ROLE_LABELS[role] : 'None'}
        width={144}
      >
        {SESSION_WORK_ROLES.map(each => (
          <MenuItem
            key={each}
            icon={<SessionRoleIcon role={each} />}
            title={SESSION_WORK_ROLE_HINTS[each]}
            checked={each === role}
            onChoose={() => setRole(each)}
          >
            {SESSION_WORK_ROLE_LABELS[each]}
          </MenuItem>
        ))}
        <MenuRule />
        <MenuItem icon={none} checked={!role} onChoose={() => setRole(null)}>
          None
        </MenuItem>
      </Submenu>
      <MenuItem
        icon={<Tag size={14} />}
        title="Role and tags — free words beside the name, such as the batch"
        hint={tags.length > 0 ? tags.length : undefined}
        onChoose={() => requestEditSessionLabels(id)}
      >
        Edit Tags…
      </MenuItem>
    </>
  )
}
