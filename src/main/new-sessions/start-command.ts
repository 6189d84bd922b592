/*
 * Settles what a new session is started with, from a template or a command but never both. Either
 * way the command passes through typeable, so blank text means a plain shell.
 */
import type { CustomTemplate } from '../../shared/records/workspaces'
import { cleanTerminalText } from '../../shared/text/terminal-input'
import { Refusal } from '../refusal'
import { named } from './names'

/** What a new session begins with; a plain shell without either. */
export interface SessionStart {
  template: CustomTemplate | undefined
  command: string | undefined
}

export function resolveCommand(
  templates: readonly CustomTemplate[],
  { template, command }: { template?: string | undefined; command?: string | undefined },
): SessionStart {
  if (template === undefined) return { template, command: typeable(command) }
  if (command !== undefined) {
    throw new Refusal('bad_request', 'Pass either template or command, not both.')
  }
  // A name that fits nothing is refused with the list of names, so the caller can correct it.
  const found = findTemplate(templates, template)
  if (found) return { template: found, command: typeable(found.command) }
  const names = templates.map(({ name }) => name).join(', ')
  const message = `No template named "${template}". Available: ${names || 'none'}.`
  throw new Refusal('template_not_found', message)
}

/** It will be typed into a shell. */
function typeable(command = ''): string | undefined {
  // ' \x03claude ' becomes 'claude'; missing or blank text becomes undefined.
  return cleanTerminalText(command).trim() || undefined
}

function findTemplate(templates: readonly CustomTemplate[], reference: string): CustomTemplate | undefined {
  // An id goes before a name, and among equal names the first template wins.
  return templates.find(({ id }) => id === reference) ?? templates.find(named(reference))
}
