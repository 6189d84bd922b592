/*
 * Draws the built-in agent templates as menu rows and marks those whose command line tool is
 * missing. The person's own templates decide which built-in ones are left to offer, and the status
 * of each agent's tool decides the row's look, tooltip and end text. A row for a missing tool can
 * still be clicked, and a click hands its template to the host, which does the rest.
 */
import type { MouseEvent } from 'react'
import { AGENTS, type AgentKind } from '../../../../shared/agents'
import { type AgentTemplate, builtinTemplatesFor } from '../../../../shared/records/builtin-templates'
import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { useAgentCliStatus } from '../../model/agent-cli-status'
import { MenuRow } from '../../ui/layers/menu'
import { AgentLogo } from '../../ui/marks/agent-logo'
import { PreviewMark } from '../../ui/marks/preview-mark'
import styles from './agent-template-rows.module.css'

/**
 * The backticks are escaped because they belong to the text, around the command's name.
 */
const installHint = (agent: AgentKind) =>
  `\`${agent}\` was not found in your shell. Install ${AGENTS[agent].product}, then open this again. (Click to try anyway.)`

interface AgentTemplateRowsProps {
  customTemplates: readonly CustomTemplate[]
  /**
   * Gets the click as well as the template, for hosts that need the event.
   */
  onPick(event: MouseEvent, template: CustomTemplate): void
  iconSize: number
}

/** One menu row for each agent that none of the person's own templates starts. */
export function AgentTemplateRows({ customTemplates, onPick, iconSize }: AgentTemplateRowsProps) {
  const statuses = useAgentCliStatus()
  // The agent is split off, so what onPick receives is a template without that field.
  return builtinTemplatesFor(customTemplates).map(({ agent, ...template }) => {
    // Only a definite 'missing' counts. While the status is anything else, or not there yet, the
    // row shows its command as usual.
    const isMissing = statuses[agent] === 'missing'
    return (
      <MenuRow
        key={template.id}
        className={isMissing ? styles.missing : undefined}
        data-builtin-template={agent}
        data-cli-status={statuses[agent]}
        title={isMissing ? installHint(agent) : runsHint(template)}
        onMouseDown={event => event.stopPropagation()}
        onClick={event => onPick(event, template)}
        icon={<AgentLogo agent={agent} size={iconSize} className={styles.logo} />}
        end={
          <span className={styles.end}>
            {isMissing ? 'Not installed' : <code className={styles.command}>{template.command}</code>}
          </span>
        }
      >
        {AGENTS[agent].isPreview ? <PreviewMark>{template.name}</PreviewMark> : template.name}
      </MenuRow>
    )
  })
}

/**
 * Can stand below the component that uses it, because it is first called on rendering, after the
 * whole module has run.
 */
const runsHint = ({ description, command }: Omit<AgentTemplate, 'agent'>) =>
  `${description} (runs \`${command}\`)`
