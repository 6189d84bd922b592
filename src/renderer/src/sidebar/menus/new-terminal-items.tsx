import { SquareTerminal } from 'lucide-react'
import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { MenuHeading, MenuItem, useCloseMenu } from '../../ui/layers/menu'
import { AgentTemplateRows } from '../templates/agent-template-rows'
import { PLAIN_TERMINAL } from '../templates/plain-terminal'
import { TemplateIcon } from '../templates/template-icon'

interface NewTerminalItemsProps {
  templates: readonly CustomTemplate[]
  onPick(template: CustomTemplate): void
}

/** Everything that a new session can be started from. */
export function NewTerminalItems({ templates, onPick }: NewTerminalItemsProps) {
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
