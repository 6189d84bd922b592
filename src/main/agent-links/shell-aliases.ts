import { runDetachedShell } from '../login-shell/detached-shell'

const LIMITS = { timeoutMs: 15_000, maxOutputBytes: 4 * 1024 * 1024 }

/**
 * Where agents keep their files, which a shell's start file may say. Started from an icon, Orvane doesn't have it. Only what was
 * exported counts, and no line of this looks like an alias.
 */
const FOLDERS = ['CLAUDE_CONFIG_DIR', 'CODEX_HOME']
const ASK_FOLDERS = `sh -c '${FOLDERS.map(name => `echo ">${name}=$${name}"`).join('; ')}'`
const FOLDER_LINE = /^>(\w+)=(.+)$/gm

const ALIAS_LINE = /^(?:alias\s+)?([A-Za-z0-9_.:-]+)=(.*)$/

/** Reads what the shell's "alias" command prints; other lines, such as greetings, are passed over. */
export function parseAliases(output: string): Map<string, string> {
  const aliases = new Map<string, string>()
  for (const line of output.split('\n')) {
    const match = ALIAS_LINE.exec(line.trim())
    if (match) aliases.set(match[1]!, match[2]!.replace(/^'(.*)'$/, '$1').replace(/^"(.*)"$/, '$1'))
  }
  return aliases
}

/**
 * The aliases of the user's interactive shell, or null when they cannot be read. Takes over where its agents keep their files,
 * unless that is known.
 */
export async function loadShellAliases(shell: string): Promise<Map<string, string> | null> {
  try {
    const { stdout, status, stoppedBy } = await runDetachedShell(
      shell,
      ['-ic', `alias; ${ASK_FOLDERS}`],
      LIMITS,
    )
    if (stoppedBy) throw new Error(`"${shell}" reached its limit of ${stoppedBy}`)
    if (status !== 0) throw new Error(`"${shell}" ended with status ${status}`)
    for (const [, name, folder] of stdout.matchAll(FOLDER_LINE)) process.env[name!] ||= folder
    const aliases = parseAliases(stdout)
    console.log(`[cli-session] loaded ${aliases.size} shell aliases`)
    return aliases
  } catch (error) {
    console.error('[cli-session] could not read shell aliases:', error)
    return null
  }
}
