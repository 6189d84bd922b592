/*
 * Lists the tasks that a session's agent runs in the background. The transcript file on disk names
 * the tasks, and the refreshed terminal state tells how many run and whether the agent is at work;
 * `settleBackground` brings the two together. A session with no linked conversation, or whose
 * agent has no background work, gets the empty answer without its terminal being asked.
 */
import { basename } from 'node:path'
import { can } from '../../../shared/agents'
import type { BackgroundTasks } from '../../../shared/conversation/chat-transport'
import { BackgroundTaskReader, settleBackground } from '../../transcript/background-tasks'
import type { ConversationDependencies } from '../dependencies'
import type { AgentTerminals } from './agent-terminals'
import type { Transcripts } from './transcripts'
import type { Watches } from './watches'

export const noBackgroundTasks = (): BackgroundTasks => ({
  tasks: [],
  moreRunning: 0,
  serverTime: new Date().toISOString(),
})

/** The shells and subagents that Claude Code runs beside a conversation. */
export class Background {
  private readonly reader = new BackgroundTaskReader()

  constructor(
    private readonly files: Pick<ConversationDependencies['reader'], 'locate'>,
    private readonly agents: AgentTerminals,
    private readonly watches: Watches,
    private readonly transcripts: Transcripts,
  ) {}

  async list(sessionId: string): Promise<BackgroundTasks> {
    const answer = noBackgroundTasks()
    const linked = this.transcripts.linked(sessionId)
    if (!linked || !can(linked.agent, 'workInBackground')) return answer
    const { background, working } = await this.agents.refresh(sessionId)
    // Both values are already taken out of the watch, so it can be let go before the slower file
    // work.
    this.watches.release(sessionId)
    const found = this.files.locate(linked.agent, linked.id, linked.cwd)
    // The file named exactly after the conversation wins; otherwise the last one located is taken.
    // With none located, the task list is empty, but the terminal's findings still go into the
    // answer.
    const path = found.find(file => basename(file) === `${linked.id}.jsonl`) ?? found.at(-1)
    if (path) await this.reader.prepare(path)
    const tasks = path ? this.reader.read(path) : []
    return { ...answer, ...settleBackground(tasks, background, !working) }
  }
}
