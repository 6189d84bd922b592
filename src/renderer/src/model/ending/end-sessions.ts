import { hasMemoWords } from '../../../../shared/memo'
import type { SessionRelation } from '../../../../shared/organisation/relations'
import { findSession, type SessionEntry } from '../../../../shared/records/lists'
import { noteTerminalKilled } from '../../terminal/page-events'
import { showMessageBox } from '../message-box'
import { changeModel, readModel } from '../model'
import { withoutSessions } from '../records'
import { withStatusSeen } from '../session-status'
import { removeFromSplit } from '../split/split'
import { keepPageDuring } from '../tabs/page-tabs'
import { endChoice, endSessionPrompt } from './end-prompt'
import { endsPrograms } from './ends-programs'
import { type Landing, landingAfter } from './landing'
import { sessionsUnder } from './sessions-under'

/** Sessions and workspaces that this window ends. */
const ending = new Set<string>()

export const isEndingHere = (id: string) => ending.has(id)

export async function whileEnding<Answer>(id: string, end: () => Promise<Answer>): Promise<Answer> {
  ending.add(id)
  try {
    return await end()
  } finally {
    ending.delete(id)
  }
}

/** What the person need not be asked about: what runs in the session, or that and its memo. */
type Unasked = false | 'processes' | 'processes and memo'

/**
 * Ends a session: its terminal, then its record. Asks first when something would be lost; answers whether the person let
 * it end. With `keepPage`, a page that is in front stays there.
 */
export async function handleRemoveSession(
  workspaceId: string,
  sessionId: string,
  unasked: Unasked = false,
  landing: Landing = 'neighbor',
  keepPage = false,
): Promise<boolean> {
  if (isEndingHere(sessionId)) return true
  return whileEnding(sessionId, () => endSessions(workspaceId, sessionId, unasked, landing, keepPage))
}

/** Ends the session without asking about what runs in it. */
export function handleCloseSession(workspaceId: string, sessionId: string): Promise<boolean> {
  const hasTabs = readModel().settings.showSessionTabs ?? true
  return handleRemoveSession(workspaceId, sessionId, 'processes', hasTabs ? 'tab' : 'neighbor')
}

/** Ends the session of a tab. */
export const endFromTab = ({ workspace, session }: SessionEntry) =>
  void handleRemoveSession(workspace.id, session.id, false, 'tab')

/** Ends a session that a page shows. The page stays in front. */
export function handleEndFromPage(workspaceId: string, sessionId: string): Promise<boolean> {
  const hasTabs = readModel().settings.showSessionTabs ?? true
  return handleRemoveSession(workspaceId, sessionId, false, hasTabs ? 'tab' : 'recent', true)
}

async function endSessions(
  workspaceId: string,
  sessionId: string,
  unasked: Unasked,
  landing: Landing,
  keepPage: boolean,
): Promise<boolean> {
  const relations = await readRelations()
  const below = sessionsUnder(sessionId, relations)
  const choice = await askToEnd(sessionId, below, unasked)
  if (choice === 'cancel') return false

  const others = choice === 'all' ? below : []
  const ids = [sessionId, ...others.map(({ session }) => session.id)]
  // Others may be on their way out, too.
  const target = await landingAfter(workspaceId, sessionId, [...ids, ...ending], landing, relations)

  const changeScreen = keepPage ? keepPageDuring : (change: () => void) => change()
  changeScreen(() => removeFromSplit(ids))
  await endSession(workspaceId, sessionId)
  const ended = new Set([sessionId, ...(await endAll(others))])
  const notEnded = ids.length - ended.size
  if (notEnded > 0) void warnOfSessionsLeft(notEnded)
  changeScreen(() => leaveModel(ended, target))
  return true
}

/** Without them, nothing is known to stand under a session. */
async function readRelations(): Promise<SessionRelation[]> {
  try {
    return await window.api.getSessionRelations()
  } catch (error) {
    console.error('Failed to read the relations of the sessions:', error)
    return []
  }
}

async function askToEnd(sessionId: string, below: readonly SessionEntry[], unasked: Unasked) {
  const session = findSession(readModel().workspaces, sessionId)?.session
  const running = !unasked && session !== undefined && (await endsPrograms(session))
  const memos = {
    own: unasked !== 'processes and memo' && session !== undefined && hasMemoWords(session),
    below: below.filter(({ session }) => hasMemoWords(session)).length,
  }
  const names = below.map(({ session }) => session.name)
  const prompt = endSessionPrompt(session?.name ?? 'this session', names, running, memos)
  return prompt ? endChoice(prompt, await showMessageBox(prompt)) : 'this'
}

async function endSession(workspaceId: string, sessionId: string): Promise<void> {
  await window.api.killTerminal(sessionId)
  try {
    await window.api.removeSession(workspaceId, sessionId)
  } catch (error) {
    // The disk may be full. The session stays, and its terminal says how to go on.
    noteTerminalKilled(sessionId)
    throw error
  }
}

/** One after another. Answers the ids of those that did end. */
async function endAll(entries: readonly SessionEntry[]): Promise<string[]> {
  const ended: string[] = []
  for (const { workspace, session } of entries) {
    try {
      await endSession(workspace.id, session.id)
      ended.push(session.id)
    } catch (error) {
      console.error('[endSessions] could not end a session under it:', error)
    }
  }
  return ended
}

async function warnOfSessionsLeft(count: number): Promise<void> {
  await showMessageBox({
    type: 'warning',
    title: 'End Session',
    message: `Could not end ${count === 1 ? '1 session' : `${count} sessions`} under it.`,
    detail: 'They are still in the sidebar. Try ending them one at a time.',
    buttons: ['OK'],
  })
}

/** Takes ended sessions out of the model, and shows `target` when the one on screen was among them. */
function leaveModel(ended: ReadonlySet<string>, target: SessionEntry | null): void {
  changeModel(model => {
    const wasShown = model.activeSessionId !== null && ended.has(model.activeSessionId)
    const left = withoutSessions(model, ended)
    if (!wasShown || !target || !findSession(model.workspaces, target.session.id)) return left
    return {
      ...left,
      activeWorkspaceId: target.workspace.id,
      activeSessionId: target.session.id,
      sessionStatuses: withStatusSeen(left.sessionStatuses, target.session.id),
    }
  })
}
