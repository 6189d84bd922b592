/*
 * Offers agents, a plain terminal and the person's own templates, in that order, and passes
 * whichever is picked to one callback. Since it draws items and no menu of its own, it can be
 * placed inside the menus of workspaces and worktrees alike.
 */
import { SquareTerminal } from 'lucide-react'
import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { TemplateIcon } from '../../session-parts/marks/template-icon'
import { PLAIN_TERMINAL } from '../../session-parts/new-session/plain-terminal'
import { MenuHeading, MenuItem, useCloseMenu } from '../../ui/layers/menu'
import { AgentTemplateRows } from './agent-template-rows'

interface NewTerminalItemsProps {
  templates: readonly CustomTemplate[]
  onPick(template: CustomTemplate): void
}

/** Everything that a new session can be started from. */
export function NewTerminalItems({ templates, onPick }: NewTerminalItemsProps) {
  // Needed for the agent rows, which report a bare click: their handler picks first and then
  // closes the menu itself. The other entries are menu items with onChoose.
  const close = useCloseMenu()
  return (
    <>
      <MenuHeading>New Terminal</MenuHeading>
      <AgentTemplateRows
        customTemplates={templates}
        iconSize={14}
        onPick={(_, template) => {
          onPick(template)
          close()
        }}
      />
      <MenuItem
        icon={<SquareTerminal size={14} />}
        title={PLAIN_TERMINAL.description}
        onChoose={() => onPick(PLAIN_TERMINAL)}
      >
        {PLAIN_TERMINAL.name}
      </MenuItem>
      {templates.map(template => (
        <MenuItem
          key={template.id}
          icon={<TemplateIcon template={template} size={14} />}
          title={template.description || template.command}
          onChoose={() => onPick(template)}
        >
          {template.name}
        </MenuItem>
      ))}
    </>
  )
}
