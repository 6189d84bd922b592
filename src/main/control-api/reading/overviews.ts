/*
 * Puts together answers about usage and loops from the state at the time of each call, keeping
 * nothing between calls. Usage is reduced to the figures of two agents, and loop projects are
 * joined with their sessions and with the state of their terminals. Missing parts become null or
 * zero, and times become ISO texts.
 */
import type { LoopState } from '../../../shared/schedule/loops'
import type { UsageSnapshot } from '../../../shared/usage'
import { Refusal } from '../../refusal'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../../terminal/terminal-manager'
import { appUsageForPhone } from '../../usage/app-usage'

interface OverviewsDependencies {
  usage(): UsageSnapshot
  /**
   * May be left out: listLoops then refuses, while getUsage works as before.
   */
  loops?: () => LoopState
  terminals: Pick<TerminalManager, 'hasTerminal'>
  mirror: Pick<TerminalMirror, 'hasExited'>
}

/** What concerns no single session. */
export class Overviews {
  constructor(private readonly deps: OverviewsDependencies) {}

  /** How much of the agents' limits is used, with times as ISO 8601 texts. */
  readonly getUsage = () => {
    const { claude, codex } = appUsageForPhone(this.deps.usage())
    // Zero stands in for an agent without figures, so the later known time wins. With claude at
    // 5000 and codex missing this gives 5000; with both missing it gives 0, which is answered as
    // null.
    const latest = Math.max(claude?.updatedAt ?? 0, codex?.updatedAt ?? 0)
    return {
      claude: claude ? { ...claude, updatedAt: isoText(claude.updatedAt) } : null,
      codex: codex ? { ...codex, updatedAt: isoText(codex.updatedAt) } : null,
      updatedAt: latest === 0 ? null : isoText(latest),
    }
  }

  /** The projects in which agents repeat a task. */
  readonly listLoops = () => {
    const { loops, terminals, mirror } = this.deps
    if (!loops) throw new Refusal('unavailable', 'Loops are unavailable.')
    const { projects, sessions } = loops()
    return {
      projects: projects.map(({ id, name, path }) => {
        // The first session that belongs to the project is used. A project without one is still
        // listed, with the status null and a loopCount of 0.
        const session = sessions.find(({ loopProjectId }) => loopProjectId === id)
        const terminalId = session?.terminalId ?? ''
        return {
          id,
          name,
          cwd: path,
          running: terminals.hasTerminal(terminalId) && !mirror.hasExited(terminalId),
          status: session?.status ?? null,
          loopCount: session?.loopCount ?? 0,
          lastLoopAt: session?.lastLoopAt ? isoText(session.lastLoopAt) : null,
        }
      }),
    }
  }
}

function isoText(time: number): string {
  return new Date(time).toISOString()
}
