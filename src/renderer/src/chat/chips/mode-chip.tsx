import type { AgentKind } from '../../../../shared/agents'
import type { TranscriptMeta } from '../../../../shared/conversation/metadata'
import { StatusChip } from './status-chip'
import styles from './status-chip.module.css'

/** So many letters always have their room. */
const SHORT_NAME = 6

/** In these the agent asks nobody. */
const FREE_MODES = ['bypass', 'full access']

/** What the agent may do without asking. */
export function ModeChip({ agent, meta }: { agent: AgentKind | null; meta: TranscriptMeta | null }) {
  const mode = meta?.mode
  if (!agent || !mode) return null
  const way = agent === 'claude' ? ' — shift+tab in the terminal changes it' : ''
  return (
    <StatusChip
      title={`Mode: ${mode}${way}`}
      isWarning={FREE_MODES.includes(mode)}
      className={mode.length > SHORT_NAME ? styles.givesWay : undefined}
    >
      {mode}
    </StatusChip>
  )
}
