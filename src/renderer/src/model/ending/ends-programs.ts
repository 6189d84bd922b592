import type { TerminalSession } from '../../../../shared/records/workspaces'

/** Whether programs end with a session. One that shows the person's own tmux on another machine only lets go of it. */
export async function endsPrograms({ id, remote }: TerminalSession): Promise<boolean> {
  return remote?.tmux?.socket !== 'default' && window.api.hasRunningProcess(id)
}
