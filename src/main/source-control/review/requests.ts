/*
 * Answers three requests of the review: the list of changed files, the changes in one file, and a
 * comment to be typed into a session. The first two look up the workspace by its id and answer
 * with an error at once if there is none; otherwise the reading runs inside asResult. The third
 * catches its own errors, so that known refusals can be told in plain sentences.
 */
import type { WindowRequests } from '../../../bridge/types'
import type { Outcome } from '../../../shared/records/results'
import type { Workspace } from '../../../shared/records/workspaces'
import type { DiffBase } from '../../../shared/source-control/review'
import { Refusal } from '../../refusal'
import { asResult } from '../outcomes'
import { readDiffSummary } from './diff-summary'
import { readFileDiff } from './file-diff'

interface ReviewDependencies {
  findWorkspace(id: string): Workspace | undefined
  /** Puts a comment into a session's input. */
  typeComment(sessionId: string, text: string): Promise<void>
}

/** Answers what the review asks: what changed, and to let an agent know what the person thinks of it. */
export function registerReviewRequests(
  requests: WindowRequests,
  { findWorkspace, typeComment }: ReviewDependencies,
): void {
  const noWorkspace = { success: false as const, error: 'Workspace not found' }
  requests.handle('getDiffSummary', (_, workspaceId, base) => {
    const workspace = findWorkspace(workspaceId)
    if (!workspace) return noWorkspace
    return asResult('[review] The changes could not be listed:', () =>
      readDiffSummary(workspace, baseFrom(base)),
    )
  })
  requests.handle('getFileDiff', (_, workspaceId, path, base, oldPath) => {
    const workspace = findWorkspace(workspaceId)
    if (!workspace) return noWorkspace
    return asResult('[review] A file could not be compared:', () =>
      readFileDiff(workspace, path, baseFrom(base), oldPath ?? undefined),
    )
  })
  // A failure becomes an answer here instead of a rejected request.
  requests.handle('typeReview', async (_, sessionId, text): Promise<Outcome> => {
    try {
      await typeComment(sessionId, text)
      return { success: true }
    } catch (error) {
      return { success: false, error: whyNotTyped(error as Error) }
    }
  })
}

/**
 * Anything but the exact word base-branch, a missing value included, means a comparison with HEAD.
 */
const baseFrom = (base: string | undefined): DiffBase => (base === 'base-branch' ? base : 'head')

/**
 * Keyed by the code of a Refusal. A new code without an entry here shows the error's own message.
 */
const REASONS: Readonly<Record<string, string | undefined>> = {
  not_started: 'This session is not running.',
  exited: 'This session is not running.',
  agent_ended: 'The agent in this session has ended. Start it again first.',
  awaiting_input: 'The agent asks something. Answer it first, or it would take your comment for the answer.',
  no_paste: 'The program in this session would take each line for a command, so nothing was typed.',
  too_large: 'That is too long to be typed. Pick fewer lines.',
}

/**
 * The code is looked up only on a Refusal, as Node's own errors carry codes too, such as ENOENT. A
 * failed check and an unknown code are both falsy, and so lead on to the message.
 */
const whyNotTyped = (error: Error) => (error instanceof Refusal && REASONS[error.code]) || error.message
