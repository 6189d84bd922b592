import type { WindowRequests } from '../../bridge/types'
import type { FeedbackRelay } from './relay'

interface FeedbackDependencies {
  relay: FeedbackRelay
  /** What the window shows, as a JPEG in base64. */
  takePicture(pageId: number): Promise<string>
  /** The feedback button is shown, or isn't any more. */
  onModeChange(isOn: boolean): void
}

/** What the feedback kit asks of the main process. */
export function registerFeedbackRequests(
  requests: WindowRequests,
  { relay, takePicture, onModeChange }: FeedbackDependencies,
): void {
  requests.handle('feedbackRelay', (_, request) => relay.send(request))
  requests.handle('takeFeedbackPicture', ({ pageId }) => takePicture(pageId))
  requests.listen('reportFeedbackMode', (_, isOn) => onModeChange(isOn === true))
}
