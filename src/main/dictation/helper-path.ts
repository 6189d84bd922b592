import { join } from 'node:path'

interface HelperPlace {
  isPackaged: boolean
  /** Test mode lets an installed application take another helper, too. */
  isTest: boolean
  resourcesFolder: string
  applicationFolder: string
}

/** Where the speech helper program lies; whether it is there is for its caller to see. */
export function dictationHelperPath(place: HelperPlace, env: NodeJS.ProcessEnv = process.env): string {
  const { isPackaged, isTest, resourcesFolder, applicationFolder } = place
  if (env['ORVANE_DICTATION_HELPER'] && (!isPackaged || isTest)) return env['ORVANE_DICTATION_HELPER']
  if (isPackaged) return join(resourcesFolder, 'dictation', 'orvane-dictation')
  return join(applicationFolder, 'native', 'dictation', 'bin', 'orvane-dictation')
}
