/*
 * Draws one session as a tab and turns what people do there into calls on the model: a press
 * chooses the session, a double-click begins renaming, the close button and the middle button
 * close the tab. Whether it is being renamed is held by the caller, who hears of changes through
 * `onRename`.
 */
import type { ComponentProps } from 'react'
import type { SessionEntry } from '../../../../shared/records/lists'
import { renameSessionById } from '../../model/edits/sessions'
import { useWindow } from '../../model/model'
import { isInSplit } from '../../model/on-screen'
import { useSessionScreenStatus } from '../../model/pushed/screen-status'
import { chooseSession } from '../../model/select-session'
import { keepTab } from '../../model/tabs/session-tabs'
import { handleCloseTab } from '../../model/tabs/tab-actions'
import { getSessionStatusBadge } from '../../session-parts/marks/status-badge'
import { RemoteHostMark } from '../../session-parts/remote-host-mark'
import { returnKeyboard } from '../../ui/layers/keyboard'
import { StatusDot } from '../../ui/marks/status-dot'
import { NameField } from '../../ui/rows/name-field'
import { Tab } from '../../ui/tab'
import { tabPresses } from './tab-presses'

export interface SessionTabEntry extends SessionEntry {
  isPreview: boolean
}

const PREVIEW_HINT =
  'Preview tab: the next session you open takes its place. Drag it, rename it or right-click › Keep Open to keep it.'

/**
 * These three are set by the tab itself. Other props are spread first, so a handler that
 * `tabPresses` also returns, such as `onClick`, replaces the caller's.
 */
interface SessionTabProps extends Omit<ComponentProps<'div'>, 'id' | 'title' | 'children'> {
  tab: SessionTabEntry
  isActive: boolean
  isRenaming: boolean
  onRename(isRenaming: boolean): void
}

export function SessionTab({ tab, isActive, isRenaming, onRename, ...props }: SessionTabProps) {
  const { session, workspace, isPreview } = tab
  const { id, name, remote } = session
  const isVisible = useWindow(model => isInSplit(model, id))
  const screen = useSessionScreenStatus(id)
  const badge = getSessionStatusBadge({ isActive, screen })

  // Null ends the editing and changes nothing else. A new name first keeps the tab, so that the
  // next session opened doesn't take its place; the rename isn't awaited, and a rejection isn't
  // caught here.
  const finish = (newName: string | null) => {
    onRename(false)
    if (newName === null) return
    keepTab(id)
    void renameSessionById(id, newName)
  }
  const close = () => {
    handleCloseTab(id)
    returnKeyboard(null)
  }
  return (
    <Tab
      {...props}
      id={id}
      data-session-tab={id}
      isActive={isActive}
      isVisible={isVisible}
      isPreview={isPreview}
      mark={badge && <StatusDot {...badge} />}
      title={[`${name} — ${workspace.name}`, isPreview && PREVIEW_HINT].filter(Boolean).join('\n')}
      draggable={!isRenaming}
      closeTitle="Close tab (the session keeps running)"
      onClose={close}
      onDoubleClick={() => onRename(true)}
      {...tabPresses(() => {
        // A press while the name is being edited must not choose the session.
        if (!isRenaming) chooseSession(workspace.id, id)
      }, close)}
      end={remote && <RemoteHostMark iconOnly host={remote.host} sessionId={id} cwd={remote.cwd} />}
      nameField={isRenaming && <NameField name={name} label="Session name" onFinish={finish} />}
    >
      {name}
    </Tab>
  )
}
