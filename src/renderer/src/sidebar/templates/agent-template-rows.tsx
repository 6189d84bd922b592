/*
 * Renders a menu button for each built-in template that `builtinTemplatesFor` returns for the
 * person's own ones. The status of the agent's command-line tool picks between two looks: a row
 * marked as missing with an install hint, or one that shows the command it runs. A missing tool
 * doesn't disable the row, so a click reaches `onPick` either way.
 */
import type { MouseEvent } from 'react'
import type { AgentKind } from '../../../../shared/agents'
import { type AgentTemplate, builtinTemplatesFor } from '../../../../shared/records/builtin-templates'
import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { PreviewMark } from '../../marks/preview-mark'
import { useAgentCliStatus } from './agent-cli-status'
import { AgentLogo } from './agent-logo'
import styles from './agent-template-rows.module.css'

const INSTALL_HINT: Readonly<Record<AgentKind, string>> = {
  claude: installHint('claude', 'Claude Code'),
  codex: installHint('codex', 'Codex'),
  agy: installHint('agy', 'the Antigravity CLI'),
  opencode: installHint('opencode', 'OpenCode'),
}

/**
 * The table above calls this while the module loads, which works because a function declaration is
 * hoisted. A `const` arrow in its place would throw.
 */
function installHint(command: string, product: string): string {
  return `\`${command}\` was not found in your shell. Install ${product}, then open this again. (Click to try anyway.)`
}

const PREVIEW_AGENTS: readonly AgentKind[] = ['agy', 'opencode']

interface AgentTemplateRowsProps {
  customTemplates: readonly CustomTemplate[]
  onPick(event: MouseEvent, template: CustomTemplate): void
  rowClassName: string
  iconSize: number
}

/** One menu row for each agent that none of the person's own templates starts. */
export function AgentTemplateRows({
  customTemplates,
  onPick,
  rowClassName,
  iconSize,
}: AgentTemplateRowsProps) {
  const statuses = useAgentCliStatus()
  // The agent is split off here, so the template handed to `onPick` doesn't carry it.
  return builtinTemplatesFor(customTemplates).map(({ agent, ...template }) => {
    // Any other status, an absent one included, shows the command as for an installed tool.
    const isMissing = statuses[agent] === 'missing'
    return (
      <button
        key={template.id}
        type="button"
        role="menuitem"
        className={`${rowClassName} ${isMissing ? styles.missing : ''}`}
        data-builtin-template={agent}
        data-cli-status={statuses[agent]}
        title={isMissing ? INSTALL_HINT[agent] : runsHint(template)}
        onMouseDown={event => event.stopPropagation()}
        onClick={event => onPick(event, template)}
      >
        <AgentLogo agent={agent} size={iconSize} className={styles.logo} />
        <span className="truncate">
          {PREVIEW_AGENTS.includes(agent) ? <PreviewMark>{template.name}</PreviewMark> : template.name}
        </span>
        <span className={styles.end}>
          {isMissing ? 'Not installed' : <code className={styles.command}>{template.command}</code>}
        </span>
      </button>
    )
  })
}

const runsHint = ({ description, command }: Omit<AgentTemplate, 'agent'>) =>
  `${description} (runs \`${command}\`)`
