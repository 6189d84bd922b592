import { join } from 'node:path'

/** Where Orvane and the programs that it works with find each other. */
export function orvaneFolder(env: NodeJS.ProcessEnv, home: string): string {
  return env['ORVANE_HOME'] || join(home, '.orvane')
}

/** Takes what the agents' hooks tell. */
export function spoolFolder(orvaneFolder: string): string {
  return join(orvaneFolder, 'events')
}
