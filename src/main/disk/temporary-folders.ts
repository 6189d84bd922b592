import { tmpdir } from 'node:os'

/** Programs leave files in any of these, whichever the environment names. */
export const temporaryFolders = (): readonly string[] => [tmpdir(), '/tmp', '/private/tmp']
