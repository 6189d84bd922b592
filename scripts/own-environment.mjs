import { delimiter } from 'node:path'

/**
 * The environment in which a person typed "npm start", without what npm adds for its scripts. Shells would pass it on:
 * with npm's EDITOR, zsh takes vi's keys, and with its PATH, the project's own tools come before the person's.
 */
export function withoutNpm(env) {
  if (!env.npm_lifecycle_event) return env
  const own = Object.fromEntries(
    Object.entries(env).filter(([name]) => !/^(?:npm_.*|INIT_CWD|NODE|COLOR)$/.test(name)),
  )
  // npm answers these where the person has set no editor. Programs know them without being told.
  if (own.EDITOR === 'vi' || own.EDITOR === own.VISUAL) delete own.EDITOR
  const folders = (env.PATH ?? '').split(delimiter)
  const first = folders.findIndex(folder => !/[\\/]node_modules[\\/]\.bin$|[\\/]node-gyp-bin$/.test(folder))
  return { ...own, PATH: folders.slice(Math.max(first, 0)).join(delimiter) }
}
