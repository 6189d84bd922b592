/**
 * The browser that draws the windows: the one that `ORVANE_BROWSER` names (a path or a command), else the
 * first of the usual ones. Nothing when there is none. On macOS, the one that was used before stays while it is installed.
 */
export function findBrowser(
  env?: NodeJS.ProcessEnv,
  platform?: NodeJS.Platform,
  usedBefore?: string,
): string | undefined

/** One sentence for the person to act on when `findBrowser` found nothing. */
export function missingBrowserMessage(env?: NodeJS.ProcessEnv, platform?: NodeJS.Platform): string
