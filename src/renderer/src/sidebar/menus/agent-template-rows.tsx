import type { MouseEvent } from 'react'
import type { AgentKind } from '../../../../shared/agents'
import { type AgentTemplate, builtinTemplatesFor } from '../../../../shared/records/builtin-templates'
import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { useAgentCliStatus } from '../../model/agent-cli-status'
import { MenuRow } from '../../ui/layers/menu'
import { AgentLogo } from '../../ui/marks/agent-logo'
import { PreviewMark } from '../../ui/marks/preview-mark'
import styles from './agent-template-rows.module.css'

const INSTALL_HINT: Readonly<Record<AgentKind, string>> = {
  claude: installHint('claude', 'Claude Code'),
  codex: installHint('codex', 'Codex'),
  agy: installHint('agy', 'the Antigravity CLI'),
  opencode: installHint('opencode', 'OpenCode'),
}

function installHint(command: string, product: string): string {
  return `\`${command}\` was not found in your shell. Install ${product}, then open this again. (Click to try anyway.)`
}

const PREVIEW_AGENTS: readonly AgentKind[] = ['agy', 'opencode']

interface AgentTemplateRowsProps {
  customTemplates: readonly CustomTemplate[]
  onPick(event: MouseEvent, template: CustomTemplate): void
  iconSize: number
}

/** One menu row for each agent that none of the person's own templates starts. */
export function AgentTemplateRows({ customTemplates, onPick, iconSize }: AgentTemplateRowsProps) {
  const statuses = useAgentCliStatus()
  return builtinTemplatesFor(customTemplates).map(({ agent, ...template }) => {
    const isMissing = statuses[agent] === 'missing'
    return (
      <MenuRow
        key={template.id}
        className={isMissing ? styles.missing : undefined}
        data-builtin-template={agent}
        data-cli-status={statuses[agent]}
        title={isMissing ? INSTALL_HINT[agent] : runsHint(template)}
        onMouseDown={event => event.stopPropagation()}
        onClick={event => onPick(event, template)}
        icon={<AgentLogo agent={agent} size={iconSize} className={styles.logo} />}
        end={
          <span className={styles.end}>
            {isMissing ? 'Not installed' : <code className={styles.command}>{template.command}</code>}
          </span>
        }
      >
        {PREVIEW_AGENTS.includes(agent) ? <PreviewMark>{template.name}</PreviewMark> : template.name}
      </MenuRow>
    )
  })
}

const runsHint = ({ description, command }: Omit<AgentTemplate, 'agent'>) =>
  `${description} (runs \`${command}\`)`
