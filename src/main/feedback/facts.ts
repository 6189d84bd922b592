import type { FeedbackBuild, FeedbackFacts } from '../../shared/feedback/relay'

/** What pages may know: everything but the token. */
export function feedbackFacts(build: FeedbackBuild | undefined, isPackaged: boolean): FeedbackFacts | null {
  if (!build?.token) return null
  const { endpoint, passwordSalt, passwordHash } = build
  return { endpoint, passwordSalt, passwordHash, isDevelopment: !isPackaged }
}
