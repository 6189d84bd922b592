import { getErrorMessage } from '../../shared/source-control/error-message'
import type { SignInPrompt } from '../../shared/source-control/github'
import { runDetachedShell } from '../login-shell/detached-shell'
import { behindProfile, loginShell } from '../login-shell/login-shell'

/** GitHub's codes are good for this long. */
const TIME_LIMIT_MS = 15 * 60_000
const MAX_OUTPUT_BYTES = 1024 * 1024
/** How a shell says that there is no such program. */
export const NOT_FOUND = 127

interface SignInAnswer {
  success: boolean
  message: string
}

/** Signs the person in to GitHub, one time after the other. */
export class GitHubSignIn {
  private running: AbortController | null = null

  /** Tells the code and the address as soon as they are known, and answers once the person has used them, or didn't. */
  async run(onPrompt: (prompt: SignInPrompt) => void): Promise<SignInAnswer> {
    this.cancel()
    const attempt = new AbortController()
    this.running = attempt
    let isTold = false
    try {
      const { status, stdout, stderr } = await runDetachedShell(
        '/bin/sh',
        behindProfile(loginShell(), 'exec gh auth login --web'),
        {
          timeoutMs: TIME_LIMIT_MS,
          maxOutputBytes: MAX_OUTPUT_BYTES,
          signal: attempt.signal,
          onErrorOutput: text => {
            const prompt = isTold ? null : findSignInPrompt(text)
            if (!prompt) return
            isTold = true
            onPrompt(prompt)
          },
        },
      )
      if (status === NOT_FOUND) {
        return { success: false, message: getErrorMessage('GH_CLI_NOT_FOUND', undefined) }
      }
      const isIn = status === 0
      return { success: isIn, message: (isIn && stdout) || stderr }
    } catch (error) {
      return { success: false, message: (error as Error).message }
    } finally {
      if (this.running === attempt) this.running = null
    }
  }

  cancel(): void {
    this.running?.abort()
  }
}

/** Finds the code and the address in what the program says, once both are there. */
function findSignInPrompt(text: string): SignInPrompt | null {
  const [, code, rest = ''] = /\bcode: *([A-Z0-9]+(?:-[A-Z0-9]+)+)\s(.*)/s.exec(text) ?? []
  const address = /https:\/\/\S+(?=\s)/.exec(rest)?.[0]
  return code && address ? { code, address } : null
}
