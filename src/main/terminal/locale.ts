import { execFileSync } from 'node:child_process'

const PREFERRED = 'en_US.UTF-8'
/** Comes with the system's own library. */
const BUILT_IN = 'C.UTF-8'

/**
 * An environment in which programs print and read UTF-8, as our terminals do. Where the person's own does, it stays
 * as it is. With a locale that isn't installed, bash and perl would complain in every script.
 */
export function withUtf8(env: NodeJS.ProcessEnv, installed: () => readonly string[]): NodeJS.ProcessEnv {
  const own = env['LC_ALL'] || env['LC_CTYPE'] || env['LANG'] || ''
  if (isUtf8(own)) return env
  const locale = installed().some(name => isUtf8(name) && name.startsWith('en_US.')) ? PREFERRED : BUILT_IN
  return { ...env, LANG: env['LANG'] || locale, LC_ALL: env['LC_ALL'] || locale }
}

const isUtf8 = (locale: string) => /(?:^|\.)utf-?8(?:@|$)/i.test(locale)

let names: string[] | undefined

export function installedLocales(): readonly string[] {
  try {
    names ??= execFileSync('locale', ['-a'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).split(
      '\n',
    )
  } catch {
    // Not every system has the program.
    names = []
  }
  return names
}
