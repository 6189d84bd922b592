import { commandIn, isQuotable } from '../../shared/commands/agent-folder'
import { withPreparationsOnly } from '../../shared/commands/preparations'
import { resumeCommand } from '../../shared/commands/resume-command'
import type { RemoteTarget } from '../../shared/records/workspaces'

/** What brings a host's agent back with its conversation, by the command that the session began with. */
export function commandToGoOn(
  { agent, id, folder = '' }: NonNullable<RemoteTarget['conversation']>,
  command: string,
): string {
  const resume = withPreparationsOnly(resumeCommand(agent, id, command))
  return isQuotable(folder) ? commandIn(folder, resume) : resume
}
