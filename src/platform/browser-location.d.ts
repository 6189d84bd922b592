/**
 * The browser that draws the windows: the one that `ORVANE_BROWSER` names (a path or a command), else the first of the usual ones,
 * and one from a snap only where there is no other. Nothing when there is none. On macOS, the one that was used before stays while
 * it is installed.
 */
export function findBrowser(
  env?: NodeJS.ProcessEnv,
  platform?: NodeJS.Platform,
  usedBefore?: string,
): string | undefined

/**
 * The name of the snap that a program belongs to, if it does: it sees neither the hidden folders of the home nor the system's
 * temporary one.
 */
export function snapOf(program: string): string | undefined

/** One sentence for the person to act on when `findBrowser` found nothing. */
export function missingBrowserMessage(env?: NodeJS.ProcessEnv, platform?: NodeJS.Platform): string
