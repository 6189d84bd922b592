import { claudeConversationOf } from './claude/registry'
import { readSharedTable } from './processes/process-table'
import { agentRunBy } from './programs'

/** Whether an agent somewhere on this machine has the conversation open, as far as that can be told by its process. */
export async function isConversationRunning(id: string): Promise<boolean> {
  const rows = (await readSharedTable()) ?? []
  return rows.some(row => {
    const agent = agentRunBy(row.argv)
    const shown = agent === 'claude' ? claudeConversationOf(row) : null
    return agent !== null && (shown ? shown === id : row.argv.includes(id))
  })
}
