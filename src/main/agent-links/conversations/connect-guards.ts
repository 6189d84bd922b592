import { Refusal } from '../../refusal'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { CLISessionTracker } from '../typed-input/cli-session-tracker'
import type { ConnectGuards } from './agent-conversations'

interface ConnectGuardsDependencies {
  /** Sessions whose own conversation is still to be resumed. */
  pendingSessionRestores: ReadonlySet<string>
  tracker: Pick<CLISessionTracker, 'getPendingInput'>
  mirror: Pick<TerminalMirror, 'flush' | 'showsAwaitingInput' | 'hasContinuationPrompt'>
}

/** Keeps a resume command from being typed into anything but an empty prompt. */
export function connectGuards(dependencies: ConnectGuardsDependencies): ConnectGuards {
  const { pendingSessionRestores, tracker, mirror } = dependencies

  const refuseTypedText = (sessionId: string) => {
    const { text, uncertain } = tracker.getPendingInput(sessionId)
    if (text !== '' || uncertain) throw inputIsBusy()
  }
  return {
    beforeConnect(sessionId) {
      if (!pendingSessionRestores.has(sessionId)) return
      const message = 'Session restoration is still preparing. Wait before connecting.'
      throw new Refusal('input_busy', message)
    },
    async beforeResume(sessionId, front) {
      await mirror.flush(sessionId)
      // With a shell in front, a menu on the screen is one that an agent left behind.
      if (front !== 'shell' && mirror.showsAwaitingInput(sessionId)) {
        const message = 'Answer the question in Terminal before resuming a conversation.'
        throw new Refusal('awaiting_input', message)
      }
      refuseTypedText(sessionId)
      if (mirror.hasContinuationPrompt(sessionId)) throw inputIsBusy()
    },
    beforeInput: refuseTypedText,
  }
}

function inputIsBusy(): Refusal {
  const message =
    'Terminal input is not empty or was edited. Finish or cancel it with Enter or Ctrl+C before connecting.'
  return new Refusal('input_busy', message)
}
