import type { UsageSnapshot } from '../../../shared/usage'
import { appUsageForPhone } from '../../usage/app-usage'
import { ControlApiError } from '../control-api-error'

/** What concerns no single session. */
export class Overviews {
  constructor(private readonly deps: { usage(): UsageSnapshot }) {}

  /** How much of the agents' limits is used, with times as ISO 8601 texts. */
  readonly getUsage = () => {
    const { claude, codex } = appUsageForPhone(this.deps.usage())
    const latest = Math.max(claude?.updatedAt ?? 0, codex?.updatedAt ?? 0)
    return {
      claude: claude ? { ...claude, updatedAt: isoText(claude.updatedAt) } : null,
      codex: codex ? { ...codex, updatedAt: isoText(codex.updatedAt) } : null,
      updatedAt: latest === 0 ? null : isoText(latest),
    }
  }

  /** There are no loops yet. */
  readonly listLoops = (): never => {
    throw new ControlApiError(503, 'unavailable', 'Loops are unavailable.')
  }
}

function isoText(time: number): string {
  return new Date(time).toISOString()
}
