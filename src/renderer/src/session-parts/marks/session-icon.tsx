/*
 * Picks one icon for a session by a fixed precedence: role, template logo, AI control, built-in
 * agent, plain terminal. The first that applies is drawn, and an AI driver hidden behind a role or
 * a logo is still named in the tooltip.
 */
import { Bot, SquareTerminal } from 'lucide-react'
import { BUILTIN_AGENT_TEMPLATES } from '../../../../shared/records/builtin-templates'
import type { TerminalSession } from '../../../../shared/records/workspaces'
import { AgentLogo } from '../../ui/marks/agent-logo'
import { SessionRoleIcon } from '../../ui/marks/session-role-icon'
import { describeLabels } from './label-words'
import { LogoPicture } from './template-icon'

interface SessionIconProps {
  session: TerminalSession
  /** Of the template that it was started from. */
  logo: string | undefined
}

/** What a session is for, else what it was started from, else who drives it. */
export function SessionIcon({ session, logo }: SessionIconProps) {
  const { role, aiControl } = session
  // Both stay undefined without aiControl, so the tooltips simply leave the driver out.
  const driver = aiControl && `Driven by AI (${aiControl.client})`
  const longDriver = driver && `${driver} — turn the AI Control API off in Settings to end its access`

  // The labels come first in this tooltip, so the driver is added in its short form.
  if (role) {
    return (
      <span title={[describeLabels(session), driver].filter(Boolean).join(' — ')}>
        <SessionRoleIcon role={role} />
      </span>
    )
  }
  if (logo) return <LogoPicture logo={logo} size={14} title={longDriver} />
  if (aiControl) {
    return (
      <span title={longDriver}>
        <Bot size={14} color="var(--ai)" aria-hidden />
      </span>
    )
  }
  // A session without a matching built-in template, or whose template names no agent, gets the
  // terminal icon.
  const agent = BUILTIN_AGENT_TEMPLATES.find(template => template.id === session.templateId)?.agent
  return agent ? <AgentLogo agent={agent} size={14} /> : <SquareTerminal size={14} aria-hidden />
}
