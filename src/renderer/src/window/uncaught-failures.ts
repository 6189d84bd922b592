import { showToast } from '../ui/notices/toast'

/**
 * Says so when something that the person asked for has failed and no view dealt with that. What goes on without them
 * fails quietly, as it is tried again.
 */
export function tellOfUncaughtFailures(): void {
  window.addEventListener('unhandledrejection', ({ reason }) => {
    if (!navigator.userActivation.isActive) return
    showToast({ tone: 'failed', text: `That did not work: ${reasonOf(reason)}` })
  })
}

/** The system's own messages begin with a code and end with the call that failed. */
function reasonOf(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error)
  return message.replace(/^E[A-Z]+: ([^,]+), .*$/s, '$1')
}
