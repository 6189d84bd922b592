import type { AgentKind } from '../../../shared/agents'
import { useTemplateLogo } from '../model/templates'
import { AgentLogo } from '../ui/marks/agent-logo'
import { LogoPicture } from './marks/template-icon'

const MARK_SIZE_PX = 12

interface BoardAgentMarkProps {
  agent: AgentKind | null
  templateId?: string
}

/** What a session was started from, or who works in it; nothing for a plain shell. */
export function BoardAgentMark({ agent, templateId }: BoardAgentMarkProps) {
  const logo = useTemplateLogo(templateId)
  if (logo) return <LogoPicture logo={logo} size={MARK_SIZE_PX} />
  return agent && <AgentLogo agent={agent} size={MARK_SIZE_PX} />
}
