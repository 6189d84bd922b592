/*
 * Turns what was entered for a scheduled job into a complete set of fields, or into a message
 * about the first fault found. The readers of single fields throw, and `checkCronInput` turns that
 * into its answer. A field comes from the input if named there, else from the stored job, else
 * from a default where there is one. Rules between fields are checked after this merge, so an edit
 * can fail over a stored field it doesn't name.
 */
import { isAbsolute, join } from 'node:path'
import type { CustomTemplate } from '../../shared/records/workspaces'
import { parseCron } from '../../shared/schedule/cron'
import type { AutocronInput, AutocronJob } from '../../shared/schedule/jobs'
import {
  DEFAULT_MISSED,
  MISSED_POLICIES,
  type MissedRunSetting,
  WITHIN_MINUTES_MAX,
} from '../../shared/schedule/missed-runs'
import { trimName } from '../../shared/text/clean-line'
import { isRecord } from '../disk/json-record'
import { resolveCommand } from '../new-sessions/start-command'
import { Refusal } from '../refusal'

const CRON_NAME_MAX = 80
const CRON_PROMPT_MAX = 4000
const CHOICE_MAX = 200
const FOLDER_MAX = 1000

/** What a person or an agent can say of a job, checked, without the fields of the other mode. */
export type CronFields = Omit<AutocronJob, 'id' | 'createdAt' | 'updatedAt' | 'createdBy'>

class InputError extends Error {}

/** What a job can name. */
export interface CronPlaces {
  homeFolder: string
  templates: readonly CustomTemplate[]
}

/** Checks what is to make a job, or to change the stored one. What an edit doesn't name stays. */
export function checkCronInput(
  input: AutocronInput,
  places: CronPlaces,
  stored?: AutocronJob,
): { ok: true; fields: CronFields } | { ok: false; message: string } {
  try {
    return { ok: true, fields: readInput(input, places, stored) }
  } catch (error) {
    // Both kinds carry a message for whoever sent the input. Anything else is rethrown, so that a
    // fault of the program isn't passed off as bad input.
    if (error instanceof InputError || error instanceof Refusal) return { ok: false, message: error.message }
    throw error
  }
}

function readInput(
  input: AutocronInput,
  { homeFolder, templates }: CronPlaces,
  stored: AutocronJob | undefined,
): CronFields {
  const needed = (name: 'name' | 'prompt', max: number): string => {
    // Empty text counts as not given: an edit keeps the stored value, while a new job is refused.
    const value = text(input, name, max) ?? stored?.[name]
    if (value === undefined) throw new InputError(`${name} is required`)
    return value
  }
  /** An empty one clears what is stored. */
  const choice = (name: 'agent' | 'template' | 'cwd' | 'loopProjectId', max = CHOICE_MAX) =>
    input[name] === undefined ? stored?.[name] : text(input, name, max)

  const name = needed('name', CRON_NAME_MAX)
  const prompt = needed('prompt', CRON_PROMPT_MAX)
  // A stored schedule is kept without being parsed again. A new job without one reaches
  // `checkSchedule` with undefined and is refused there.
  const schedule = stored && input.schedule === undefined ? stored.schedule : checkSchedule(input.schedule)
  // The default stands in for undefined only; null goes on to the check and is refused, as it is
  // for `enabled` below.
  const { mode = stored?.mode ?? 'new' } = input
  if (mode !== 'new' && mode !== 'attach') throw new InputError('mode must be "new" or "attach"')
  const agent = choice('agent')
  const template = choice('template')
  const cwd = fromHome(choice('cwd', FOLDER_MAX), homeFolder)
  const loopProjectId = choice('loopProjectId')
  // The default is copied, so that changing one job's setting in place can't change it for others.
  const missed =
    input.missed === undefined ? (stored?.missed ?? { ...DEFAULT_MISSED }) : checkMissed(input.missed)
  const { enabled = stored?.enabled ?? true } = input
  if (typeof enabled !== 'boolean') throw new InputError('enabled must be true or false')

  const shared = { name, enabled, schedule, prompt, missed }
  // From here on `agent`, `template` and `cwd` are dropped, even stored ones, though a malformed
  // one has already been refused above.
  if (mode === 'attach') {
    if (loopProjectId) return { ...shared, mode, loopProjectId }
    throw new InputError('an "attach" job needs loopProjectId (a project in the Loop Dashboard)')
  }
  if (!agent && !template) throw new InputError('a "new" job needs agent (e.g. "claude") or template')
  // Both may come from the merge: with "claude" stored as agent, an edit that names only a
  // template is refused. It has to send an empty agent along to switch.
  if (agent && template) throw new InputError('pass either agent or template, not both')
  if (!cwd) throw new InputError('a "new" job needs cwd (the folder to open the session in)')
  // Said now, and not by a run at night. What an edit doesn't name may have gone since.
  if (input.cwd !== undefined && !isAbsolute(cwd)) {
    throw new InputError(`the folder must be an absolute path or begin with "~/": "${cwd}"`)
  }
  // Called only for what it throws; the result isn't used.
  if (input.template !== undefined) resolveCommand(templates, { template })
  // An unset choice leaves its key out altogether instead of holding undefined.
  return { ...shared, mode, ...(agent && { agent }), ...(template && { template }), cwd }
}

function fromHome(folder: string | undefined, homeFolder: string): string | undefined {
  // With the home folder "/home/me", "~/work" becomes "/home/me/work" and "~" the home folder
  // itself. "~other/work" stays as it is, and is refused as not absolute when the input names it.
  return folder === '~' || folder?.startsWith('~/') ? join(homeFolder, folder.slice(1)) : folder
}

/** Undefined when there is nothing in it. */
function text(input: AutocronInput, name: keyof AutocronInput, max: number): string | undefined {
  // Null reads like empty text, so it clears an optional field too.
  const value = input[name] ?? ''
  if (typeof value !== 'string') throw new InputError(`${name} must be a string`)
  const trimmed = trimName(value)
  // The length is taken after trimming and in UTF-16 units, so many an emoji counts as two.
  if (trimmed.length > max) throw new InputError(`${name} is limited to ${max} characters`)
  return trimmed || undefined
}

function checkSchedule(value: unknown): string {
  if (typeof value !== 'string') {
    throw new InputError('schedule is required (five-field cron, e.g. "0 8 * * *")')
  }
  const parsed = parseCron(value)
  if (!parsed.ok) throw new InputError(`schedule: ${parsed.message}`)
  // Stored with single spaces: "0  8 * *  *" becomes "0 8 * * *".
  return value.trim().replace(/\s+/g, ' ')
}

function checkMissed(value: unknown): MissedRunSetting {
  if (!isRecord(value)) throw new InputError('missed must be { policy, withinMinutes }')
  // A given setting replaces the stored one as a whole: a part that is left out or null comes from
  // the defaults, not from the job.
  const policy = MISSED_POLICIES.find(known => known === (value['policy'] ?? DEFAULT_MISSED.policy))
  if (!policy) throw new InputError(`missed.policy must be one of ${MISSED_POLICIES.join(', ')}`)
  const withinMinutes = value['withinMinutes'] ?? DEFAULT_MISSED.withinMinutes
  // Text such as "5" is refused, and so are 1.5, NaN and Infinity; both ends of the range are
  // allowed.
  const isWhole = typeof withinMinutes === 'number' && Number.isInteger(withinMinutes)
  if (!isWhole || withinMinutes < 1 || withinMinutes > WITHIN_MINUTES_MAX) {
    throw new InputError(`missed.withinMinutes must be a whole number 1-${WITHIN_MINUTES_MAX}`)
  }
  return { policy, withinMinutes }
}
