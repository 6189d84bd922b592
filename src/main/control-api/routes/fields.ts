/*
 * Checks single fields of bodies and queries and gives them their types, or throws InvalidParams
 * with a message that names the field. Readers of optional fields answer undefined for what was
 * left out, and those of required ones build on them and refuse instead. Nothing is changed or
 * looked up elsewhere, so they can run before any work begins.
 */
import { LABEL_NAMES, type SessionLabelChange } from '../../../shared/records/labels'
import { Refusal } from '../../refusal'
import { checkLabels } from '../organising/check-labels'

/** What was sent makes no sense by itself, so nothing was asked of anybody. */
export class InvalidParams extends Refusal {
  constructor(message: string) {
    super('bad_request', message)
  }
}

export type Fields = Readonly<Record<string, unknown>>

/** A field that is null counts as left out, in all of these. */
export function optionalString(fields: Fields, key: string): string | undefined {
  // Only null is turned into undefined here; an empty string stays a string and passes, also
  // through requiredString.
  const value = fields[key] ?? undefined
  if (value === undefined || typeof value === 'string') return value
  throw new InvalidParams(`${key} must be a string`)
}

export function requiredString(fields: Fields, key: string): string {
  const value = optionalString(fields, key)
  if (value === undefined) throw new InvalidParams(`${key} is required`)
  return value
}

export function requiredLabels(fields: Fields): SessionLabelChange {
  // An object without keys means that no label was sent, and a change of nothing is refused.
  const labels = checkLabels(fields)
  if (Object.keys(labels).length > 0) return labels
  throw new InvalidParams(
    `Give ${LABEL_NAMES.join(', ')} or ${LABEL_NAMES.length === 2 ? 'both' : 'several'}.`,
  )
}

export function optionalBoolean(fields: Fields, key: string): boolean | undefined {
  // With ?? a sent false is kept, whereas || would turn it into undefined.
  const value = fields[key] ?? undefined
  if (value === undefined || typeof value === 'boolean') return value
  throw new InvalidParams(`${key} must be a boolean`)
}

export function optionalNumber(value: unknown, key: string): number | undefined {
  if (value === undefined || value === null) return undefined
  // NaN and the infinities are of type number too, so they have to be refused separately. Text
  // such as "5" is not converted here.
  if (typeof value === 'number' && Number.isFinite(value)) return value
  throw new InvalidParams(`${key} must be a number`)
}

/** Takes also a number that was written as text, as in a query. */
export function numberOrText(value: unknown, key: string): number | undefined {
  if (typeof value !== 'string') return optionalNumber(value, key)
  // Empty text is caught first because Number('') is 0 and would pass as a sent value. "12.5"
  // gives 12.5, while "abc" gives NaN and is refused.
  return value === '' ? undefined : optionalNumber(Number(value), key)
}

/** A yes or no in a query. */
export const isOn = (value: string | null): boolean => value === '1' || value === 'true'

export function optionalStrings(fields: Fields, key: string): string[] | undefined {
  const value = fields[key] ?? undefined
  if (value === undefined) return undefined
  // One item of another type refuses the whole array. An empty array passes and stays distinct
  // from a field left out.
  if (Array.isArray(value) && value.every(item => typeof item === 'string')) return value
  throw new InvalidParams(`${key} must be an array of strings`)
}

export function optionalWord<Word extends string>(
  value: string | null | undefined,
  key: string,
  words: readonly Word[],
): Word | undefined {
  if (value === null || value === undefined) return undefined
  // The match is exact, so other capitals or added blanks are refused. Returning the found word,
  // not the input, gives the result its narrow type without a cast.
  const word = words.find(word => word === value)
  if (word) return word
  // For the words open, done and all under the key status, the message reads: status must be
  // "open", "done" or "all".
  const quoted = words.map(word => `"${word}"`)
  throw new InvalidParams(`${key} must be ${quoted.slice(0, -1).join(', ')} or ${quoted.at(-1)}`)
}
