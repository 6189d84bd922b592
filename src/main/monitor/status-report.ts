/*
 * Turns what a status command printed into a report of bounded size, or into an error that says
 * why it can't. A text without JSON, version 1 or a sources array is refused as a whole; past
 * that, missing or odd values get a default or are left out, so that one bad source doesn't hide
 * the others. The actions of a source are read before its items, because an item may offer nothing
 * that its source doesn't.
 */
import type {
  QueueState,
  StatusAction,
  StatusItem,
  StatusReport,
  StatusSource,
} from '../../shared/status-report'
import { asRecord } from '../disk/json-record'

const MAX_SOURCES = 40
const MAX_ITEMS_PER_SOURCE = 60
const MAX_ACTIONS = 8
const MAX_TEXT = 300
const MAX_REASON = 120
const STATES: readonly QueueState[] = ['ok', 'busy', 'attention', 'blocked', 'error']
/**
 * One to 80 characters, beginning with a letter or digit, so that an id can't pass for an option
 * of a command. Spaces, quotes and slashes don't fit either.
 */
const SAFE_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,79}$/

/** Whether something has an id that a command may be given. */
export const isPlainId = (value: unknown): value is string => typeof value === 'string' && SAFE_ID.test(value)

/** Reads what the person's status command printed, and keeps no more of it than can be shown. */
export function parseStatusReport(text: string): { report: StatusReport } | { error: string } {
  const found = findJson(text)
  if ('error' in found) return found
  const { version, generatedAt, sources } = asRecord(found.value)
  if (version !== 1) {
    return { error: `unsupported report version ${JSON.stringify(version) ?? 'none'} (expected 1)` }
  }
  if (!Array.isArray(sources)) return { error: 'report has no "sources" array' }

  const checked = sources.slice(0, MAX_SOURCES).map(readSource)
  const counts = { ok: 0, busy: 0, attention: 0, blocked: 0, error: 0 }
  // Counts what was kept: of 63 sources, the last 23 are neither listed nor counted.
  for (const { state } of checked) counts[state]++
  return {
    report: {
      version,
      generatedAt: cut(generatedAt) ?? new Date().toISOString(),
      counts,
      sources: checked,
    },
  }
}

/** From a brace at the beginning of a line to the end: a profile may print lines of its own before. */
function findJson(text: string): { value: unknown } | { error: string } {
  let error = 'no JSON in the output'
  // A greeting may begin with a brace as well, so the next one is tried when parsing fails. The
  // error of the last try remains.
  for (const { index } of text.matchAll(/^\{/gm)) {
    try {
      return { value: JSON.parse(text.slice(index)) }
    } catch (failure) {
      error = `output is not valid JSON (${(failure as Error).message.slice(0, MAX_REASON)})`
    }
  }
  return { error }
}

/**
 * Without an id or a name, the source at index 1 becomes `source-1`, shown as `source 2`. A state
 * that isn't known counts as an error, not as ok.
 */
function readSource(value: unknown, index: number): StatusSource {
  const source = asRecord(value)
  const id = cut(source['id'])
  const what = cut(source['what'])
  const see = cut(source['see'])
  const actions = readActions(source['actions'])
  return {
    id: id ?? `source-${index}`,
    name: cut(source['name']) ?? id ?? `source ${index + 1}`,
    ...(what && { what }),
    state: stateOf(source['state']) ?? 'error',
    summary: cut(source['summary']) ?? '',
    actions,
    items: listOf(source['items'], MAX_ITEMS_PER_SOURCE).map(item => readItem(item, actions)),
    ...(see && { see }),
  }
}

function readActions(value: unknown): StatusAction[] {
  const actions = new Map<string, StatusAction>()
  for (const { id, label } of listOf(value, MAX_ACTIONS)) {
    // The limit came first, so refused and repeated ids use up places among the eight. Of equal
    // ids, the first one keeps its label.
    if (isPlainId(id) && !actions.has(id)) actions.set(id, { id, label: cut(label) || id })
  }
  return [...actions.values()]
}

function readItem(item: Record<string, unknown>, known: readonly StatusAction[]): StatusItem {
  const { id, text, actions } = item
  const state = stateOf(item['state'])
  // A row without a plain id can't be named to a command, so it offers nothing. The set drops
  // repeated actions and keeps their order.
  const offered = isPlainId(id) && Array.isArray(actions) ? new Set<unknown>(actions) : []
  return {
    ...(isPlainId(id) && { id }),
    text: cut(text) ?? '',
    ...(state && { state }),
    actions: [...offered].filter(isPlainId).filter(action => known.some(({ id }) => id === action)),
  }
}

const cut = (value: unknown) => (typeof value === 'string' ? value.slice(0, MAX_TEXT) : undefined)
const stateOf = (value: unknown) => STATES.find(state => state === value)
const listOf = (value: unknown, most: number) =>
  Array.isArray(value) ? value.slice(0, most).map(asRecord) : []
