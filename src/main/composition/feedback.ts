import type { FeedbackBuild } from '../../shared/feedback/relay'
import { FeedbackRelay } from '../feedback/relay'
import { registerFeedbackRequests } from '../feedback/requests'
import type { Services } from './services'

export interface Feedback {
  relay: FeedbackRelay
  /** Whether the main window shows the feedback button. */
  isOn(): boolean
  /** Where reports go; missing in a build that takes none. */
  endpoint: string | undefined
}

/** The way of testers' reports to the service that takes them. */
export function composeFeedback(
  { desktop, messages }: Pick<Services, 'desktop' | 'messages'>,
  build: FeedbackBuild | undefined,
): Feedback {
  const relay = new FeedbackRelay(build)
  let isOn = false
  registerFeedbackRequests(messages, {
    relay,
    takePicture: async pageId => {
      const window = desktop.windows.all().find(({ id }) => id === pageId)
      if (!window) throw new Error('The window is gone')
      return window.takePicture()
    },
    onModeChange: value => {
      isOn = value
    },
  })
  return { relay, isOn: () => isOn, endpoint: build?.endpoint }
}
