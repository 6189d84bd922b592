import { trimName } from '../../shared/text/clean-line'
import { cleanTerminalText } from '../../shared/text/terminal-input'

const MAX_NAME_LENGTH = 80

/** One line, whatever was sent; empty when nobody could see it. */
export function cutName(name: string): string {
  const line = trimName(cleanTerminalText(name).replace(/[\n\t]+/g, ' '))
  return Array.from(line).slice(0, MAX_NAME_LENGTH).join('')
}

/** Tells the records that go by a name, in whatever letter case. */
export function named(name: string): (record: { name: string }) => boolean {
  const wanted = name.trim().toLowerCase()
  return record => record.name.trim().toLowerCase() === wanted
}
