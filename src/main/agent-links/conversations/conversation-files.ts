import { readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { CommandAgent } from '../../../shared/commands/agent-flags'
import { CONVERSATION_ID, isSameId } from '../../../shared/conversation-ids'
import { claudeProjectSlug } from '../../agent-programs/claude/files'
import { isRolloutOf, rolloutDays } from '../../agent-programs/codex/rollouts'
import { realPath } from '../../disk/paths'
import { gently } from '../../disk/steps'
import { type ConversationCandidate, readCandidate } from './candidate'

/** As many conversations as anyone chooses from. */
export const LIST_LIMIT = 30
/** Files looked at for each agent, and project folders searched for one conversation. */
const HEAD_LIMIT = 2000
const DAY_LIMIT = 90
const DAY_MS = 24 * 60 * 60 * 1000

interface AgentFolders {
  codexHome(): string
  claudeConfigDir(): string
}

interface Found {
  candidates: ConversationCandidate[]
  /** A limit ended the search. */
  truncated: boolean
}

/**
 * Finds the conversations that Codex and Claude Code keep in files. What cannot be read counts as not there, and the
 * event loop turns between any two files.
 */
export class ConversationFiles {
  constructor(private readonly folders: AgentFolders) {}

  /** The Codex conversations of a folder, as far as the last months hold them. */
  async codexIn(cwd: string, now: number): Promise<Found> {
    const realCwd = await realPath(cwd)
    const candidates: ConversationCandidate[] = []
    let looked = 0
    for await (const { date, rollouts } of gently(rolloutDays(this.folders.codexHome()))) {
      if (now - date >= DAY_LIMIT * DAY_MS) return { candidates, truncated: true }
      for (const file of rollouts) {
        if (++looked > HEAD_LIMIT) return { candidates, truncated: true }
        const candidate = await readCandidate(file, 'codex', realCwd)
        if (candidate) candidates.push(candidate)
      }
      if (candidates.length >= LIST_LIMIT) return { candidates, truncated: true }
    }
    return { candidates, truncated: false }
  }

  /** The Claude Code conversations of a folder. One that is reached through a link has them under both its paths. */
  async claudeIn(cwd: string): Promise<Found> {
    const realCwd = await realPath(cwd)
    const candidates: ConversationCandidate[] = []
    let looked = 0
    for (const project of new Set([cwd, realCwd].map(claudeProjectSlug))) {
      const folder = join(this.claudeProjects, project)
      for (const name of await namesIn(folder)) {
        if (!name.endsWith('.jsonl') || !CONVERSATION_ID.test(name.slice(0, -'.jsonl'.length))) continue
        if (++looked > HEAD_LIMIT) return { candidates, truncated: true }
        const candidate = await readCandidate(join(folder, name), 'claude')
        if (candidate && (await realPath(candidate.cwd)) === realCwd) candidates.push(candidate)
      }
    }
    return { candidates, truncated: false }
  }

  /** One conversation, wherever it ran; `cwd` is where Claude Code's is looked for first. */
  async find(agent: CommandAgent, id: string, cwd: string): Promise<ConversationCandidate | null> {
    const files = { claude: () => this.claudeFilesOf(id, cwd), codex: () => this.rolloutsOf(id) }
    for await (const file of files[agent]()) {
      const candidate = await readCandidate(file, agent)
      if (isSameId(candidate?.id, id)) return candidate
    }
    return null
  }

  private async *rolloutsOf(id: string): AsyncGenerator<string> {
    for await (const { rollouts } of gently(rolloutDays(this.folders.codexHome()))) {
      yield* rollouts.filter(file => isRolloutOf(basename(file), id))
    }
  }

  private async *claudeFilesOf(id: string, cwd: string): AsyncGenerator<string> {
    yield join(this.claudeProjects, claudeProjectSlug(cwd), `${id}.jsonl`)
    const projects = await namesIn(this.claudeProjects)
    for (const project of projects.slice(0, HEAD_LIMIT)) {
      yield join(this.claudeProjects, project, `${id}.jsonl`)
    }
  }

  private get claudeProjects(): string {
    return join(this.folders.claudeConfigDir(), 'projects')
  }
}

async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => [])
}
