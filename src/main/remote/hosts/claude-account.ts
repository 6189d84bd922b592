import type { RemoteClaudeAccount } from '../../../shared/records/workspaces'
import { type ClaudeAccountChoice, isValidClaudeAccountName } from '../../../shared/remote/hosts'
import { COMPUTER_WORD } from '../../computer-word'
import { asRecord, parseRecord } from '../../disk/json-record'

/** Where the setup tokens lie on a host, below the home folder. */
export const TOKEN_FOLDER = '.config/orvane-tokens'

/** What the shell ends with when there is no such command. */
const COMMAND_NOT_FOUND = 127

/** Why a session has no account, though its host was to give it one. */
export const CLAUDE_ACCOUNT_NOTES = {
  oxsw_missing: `ostrel (oxsw) is not installed on this ${COMPUTER_WORD}`,
  oxsw_failed: 'ostrel did not answer',
  no_active_alias: 'ostrel has no active account with a name',
}

/** The account for a new session, by the choice that was made for its host. `readStatus` asks the account switcher. */
export async function chooseClaudeAccount(
  choice: ClaudeAccountChoice | undefined,
  readStatus: () => Promise<string>,
): Promise<RemoteClaudeAccount | undefined> {
  if (!choice) return undefined
  if (choice.mode === 'fixed') return { via: 'fixed', name: choice.name }
  try {
    const name = activeAlias(await readStatus())
    return name ? { via: 'oxsw', name } : { via: 'oxsw', note: 'no_active_alias' }
  } catch (error) {
    const isMissing = (error as { code?: unknown }).code === COMMAND_NOT_FOUND
    return { via: 'oxsw', note: isMissing ? 'oxsw_missing' : 'oxsw_failed' }
  }
}

function activeAlias(stdout: string): string | null {
  const answer = parseRecord(stdout)
  if (answer?.['schemaVersion'] !== 1) return null
  const { alias } = asRecord(answer['active'])
  return isValidClaudeAccountName(alias) ? alias : null
}
