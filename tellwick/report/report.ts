import type { ElementDescription } from '../picking/describe-element'
import { buildContext, type ContextOptions, isoTime, type ReportContext } from './context'
import { uuidv4 } from './uuid'

export interface Screenshot {
  base64: string
  contentType: string
}

/** As fractions of a width and a height, from 0 to 1. */
export interface Point {
  x: number
  y: number
}

export type Priority = 'unset' | 'normal' | 'high' | 'urgent'

/** What the person wrote and picked. */
export interface ReportParts {
  kind: 'report' | 'annotation'
  comment: string
  priority: Priority
  screenshot: Screenshot | null
  pin: Point | null
  element: ElementDescription | null
  /** The suggestions that were pressed. */
  hintIds?: readonly string[]
}

export interface FeedbackReport extends ReportParts {
  /** Stays the same however often it is sent. */
  clientSubmissionId: string
  hintIds: readonly string[]
  context: ReportContext
  /** ISO 8601, UTC. */
  createdAt: string
}

export type CreateReport = (parts: ReportParts) => Promise<FeedbackReport>

/** In characters, as the service counts them. */
export const COMMENT_MAX_CHARS = 4000

export const isValidComment = (comment: string) =>
  comment.trim() !== '' && comment.length <= COMMENT_MAX_CHARS

export async function buildReport(parts: ReportParts, options: ContextOptions): Promise<FeedbackReport> {
  const { now = Date.now, iso = isoTime } = options
  const context = await buildContext(options)
  return {
    ...parts,
    clientSubmissionId: uuidv4(),
    hintIds: parts.hintIds ?? [],
    context,
    createdAt: iso(now()),
  }
}
