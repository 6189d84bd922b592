import { getSystemErrorMap } from 'node:util'

/** A reason not to start that the person can do something about; its message is all they need. */
export class CannotStart extends Error {}

/** There is no window either in which it could be said. */
export class NoBrowser extends CannotStart {}

/** The browser finds no screen where the environment names one. */
export class NoScreen extends NoBrowser {}

/** What the system says of a failed call, such as "permission denied". */
export function systemReason({ errno, message }: NodeJS.ErrnoException): string {
  return getSystemErrorMap().get(errno!)?.[1] ?? message
}

/** The codes of failed calls on a full disk. */
export const NO_SPACE = ['ENOSPC', 'EDQUOT']
