/*
 * Adds hook commands to a parsed settings object, takes them out again and counts them, without
 * touching files or changing the object it was given. Which commands are ours is decided by the
 * caller's `isOurs`; everything else is carried over, including groups whose shape isn't
 * understood.
 */
import { asRecord, isRecord, type JsonRecord } from '../../disk/json-record'

/** The events that Claude Code tells us of. */
export const CLAUDE_HOOK_EVENTS = [
  'SessionStart',
  'UserPromptSubmit',
  'Stop',
  'PermissionRequest',
  'Notification',
  'SessionEnd',
] as const

const HOOK_TIMEOUT_SECONDS = 5

/**
 * Gets whatever stands under `command`, so it must cope with undefined and other types.
 */
type IsOurs = (command: unknown) => boolean

/** Adds our command behind the person's own hooks, once for each event. */
export function withHooks(settings: JsonRecord, command: string, isOurs: IsOurs): JsonRecord {
  const hooks = { ...asRecord(settings['hooks']) }
  const ours = { matcher: '*', hooks: [{ type: 'command', command, timeout: HOOK_TIMEOUT_SECONDS }] }
  // Ours are removed before one is added, so a repeated call replaces the command, even one with
  // an older path, and doesn't double it.
  for (const event of CLAUDE_HOOK_EVENTS) hooks[event] = [...withoutOurs(hooks[event], isOurs), ours]
  return { ...settings, hooks }
}

/** Takes our commands out of every event, and leaves nothing empty behind. */
export function withoutHooks(settings: JsonRecord, isOurs: IsOurs): JsonRecord {
  const { hooks, ...others } = settings
  // With none of ours inside, the same object comes back, not a copy.
  if (!isRecord(hooks) || !Object.values(hooks).some(groups => holdsOurs(groups, isOurs))) return settings
  const left = Object.entries(hooks).flatMap(([event, groups]) => {
    // An event without ours stays as it is, even an empty list; only lists that we emptied are
    // dropped.
    if (!holdsOurs(groups, isOurs)) return [[event, groups]]
    const theirs = withoutOurs(groups, isOurs)
    return theirs.length > 0 ? [[event, theirs]] : []
  })
  return left.length > 0 ? { ...settings, hooks: Object.fromEntries(left) } : others
}

export function countHooks(settings: JsonRecord, isOurs: IsOurs): number {
  const hooks = asRecord(settings['hooks'])
  // Between 0 and 6: an event counts once, however many of our commands it holds.
  return CLAUDE_HOOK_EVENTS.filter(event => holdsOurs(hooks[event], isOurs)).length
}

function holdsOurs(groups: unknown, isOurs: IsOurs): boolean {
  return Array.isArray(groups) && groups.some(group => commandsOf(group)?.some(isOursIn(isOurs)))
}

/** A group that only held ours goes with it. */
function withoutOurs(groups: unknown, isOurs: IsOurs): unknown[] {
  if (!Array.isArray(groups)) return []
  return groups.flatMap(group => {
    const commands = commandsOf(group)
    // A group without a list of hooks gives null here and is kept unchanged.
    if (!commands?.some(isOursIn(isOurs))) return [group]
    const left = commands.filter(entry => !isOursIn(isOurs)(entry))
    return left.length > 0 ? [{ ...group, hooks: left }] : []
  })
}

const isOursIn = (isOurs: IsOurs) => (entry: unknown) => isOurs(asRecord(entry)['command'])

function commandsOf(group: unknown): unknown[] | null {
  const { hooks } = asRecord(group)
  return Array.isArray(hooks) ? hooks : null
}
