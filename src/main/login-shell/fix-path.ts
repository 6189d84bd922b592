import { execWithShell } from './login-shell'

const MARKER = '--orvane-path--'
/** Start-up waits for the answer. */
const TIME_LIMIT_MS = 10_000

/**
 * Takes over the login shell's PATH. An application that macOS starts from the dock has a short one of its own,
 * on which the agents, git and the editors are not found.
 */
export async function fixPath(platform: NodeJS.Platform = process.platform): Promise<void> {
  if (platform !== 'darwin' || process.env['PATH']?.includes('/usr/local/bin')) return
  try {
    // The markers keep out what the profile prints. `printenv`, because fish shows its $PATH with blanks.
    const query = `printf %s ${MARKER}; printenv PATH; printf %s ${MARKER}`
    const { stdout } = await execWithShell(query, { timeoutMs: TIME_LIMIT_MS })
    const path = stdout.split(MARKER)[1]?.trim()
    if (!path) return
    process.env['PATH'] = path
    console.log('[fixPath] PATH updated from shell:', `${path.slice(0, 100)}...`)
  } catch (error) {
    console.error('[fixPath] Failed to get shell PATH:', error)
  }
}
