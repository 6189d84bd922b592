import { join } from 'node:path'

export interface ApplicationFolders {
  isPackaged: boolean
  resourcesFolder: string
  applicationFolder: string
}

/** Where the speech helper program lies; whether it is there is for its caller to see. */
export function dictationHelperPath({
  isPackaged,
  resourcesFolder,
  applicationFolder,
}: ApplicationFolders): string {
  if (isPackaged) return join(resourcesFolder, 'dictation', 'orvane-dictation')
  return (
    process.env['ORVANE_DICTATION_HELPER'] ||
    join(applicationFolder, 'native', 'dictation', 'bin', 'orvane-dictation')
  )
}
