import { NO_SPACE, systemReason } from './cannot-start'

const NOT_WRITABLE = ['EACCES', 'EPERM', 'EROFS']

/** Says what went wrong with an update so that the person can do something about it. `folder` takes the update. */
export function updateFailure(error: unknown, folder: string): Error {
  const sentence = sentenceFor(error as Failure, folder)
  return sentence ? new Error(sentence, { cause: error }) : (error as Error)
}

interface Failure extends NodeJS.ErrnoException {
  cause?: Failure
  /** One for each address of the server. */
  errors?: Failure[]
  /** What a program said that failed. */
  stderr?: string
}

function sentenceFor({ name, message, code = '', cause, stderr }: Failure, folder: string): string | null {
  if (name === 'TimeoutError') return "No connection to the update server: it doesn't answer."
  if (message === 'fetch failed' || message === 'terminated') {
    const isOffline = ['ENOTFOUND', 'EAI_AGAIN'].includes(cause?.code ?? '')
    if (isOffline) return 'No connection to the update server: is this computer online?'
    return `No connection to the update server: ${systemReason(cause?.errors?.[0] ?? cause!)}.`
  }
  if (NO_SPACE.includes(code) || stderr?.includes('No space left')) {
    return 'The disk is full: free some space, and download the update again.'
  }
  return NOT_WRITABLE.includes(code) ? `Orvane can't write to ${folder}, where the update belongs.` : null
}
