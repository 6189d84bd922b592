import { Eye, Flag, Hammer, MessageCircle } from 'lucide-react'
import type { SessionRole } from '../../../../shared/records/workspaces'

const ICONS = { lead: Flag, work: Hammer, talk: MessageCircle, watch: Eye }

/** What a session is for, in its own colour. */
export function SessionRoleIcon({ role, size = 14 }: { role: SessionRole; size?: number }) {
  const Icon = ICONS[role]
  return <Icon size={size} color={`var(--role-${role})`} aria-hidden />
}
