/*
 * Connects request names to the code that does the work, and turns what that code returns or
 * throws into answers for a page. Handlers that take a path from a terminal try several base
 * folders in order, starting with where the session's front program works. The editor and search
 * handlers log an error and answer `success: false` with its message, so their requests don't
 * reject. Settings, dialogs and openers come in through `deps`, which lets them be replaced.
 */
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { RequestAnswer, WindowRequests } from '../../bridge/types'
import type { Dialogs } from '../../platform/dialogs'
import type { Openers } from '../../platform/openers'
import type { ContentSearchAnswer, FileSearchAnswer } from '../../shared/files'
import type { Outcome } from '../../shared/records/results'
import type { AppSettings } from '../../shared/records/settings'
import { inTime } from '../disk/in-time'
import { exists } from '../disk/paths'
import { searchContent } from './content-search'
import { openFileInEditor, openFolderInEditor } from './editors'
import { searchFiles } from './file-search'
import { findPrintedFile, foldersToTop, projectOf, resolvePath } from './paths'
import { checkTools, validateEditorPath, validateShellPath } from './program-checks'
import { readFileContent, readImageAsBase64 } from './reading'

/**
 * `settings` and `logo` are functions because they are asked at each request, so a change takes
 * effect without registering again.
 */
interface FileRequestDependencies {
  homeFolder: string
  settings(): AppSettings
  dialogs: Pick<Dialogs, 'messageBox' | 'pickFolder'>
  openers: Pick<Openers, 'openAddress' | 'revealFile'>
  /** The application's picture as a data URL. */
  logo(): string | undefined
  /** Where the program works that is in front in a session's terminal, as far as that can be told. */
  folderInFront(sessionId: string): Promise<string | null>
}

/** Answers the windows' requests for files, dialogs, and the system's and the person's own programs. */
export function registerFileRequests(requests: WindowRequests, deps: FileRequestDependencies): void {
  const { homeFolder: home } = deps
  /** Where a path may be meant from, the likeliest first: agents move into worktrees of their own, and shells into other folders. */
  const basesOf = async (baseFolder: string | undefined, sessionId: string | undefined) => {
    const inFront = sessionId ? await deps.folderInFront(sessionId) : null
    // With the front program in `/w/src` of a checkout at `/w`, this gives `/w/src`, `/w` and then
    // the base folder. The last may be `undefined`, which `resolvePath` takes as the current
    // folder.
    return [...(inFront ? await foldersToTop(inFront) : []), baseFolder]
  }

  requests.handle('selectDirectory', () => deps.dialogs.pickFolder())
  // The two ids are taken out and put back only if they are numbers, since the types don't bind
  // what a page sends. The icon arrives as a path and leaves as a data URL.
  requests.handle('showMessageBox', async (_, { defaultId, cancelId, icon, ...options }) => {
    const response = await deps.dialogs.messageBox({
      ...options,
      ...(typeof defaultId === 'number' && { defaultId }),
      ...(typeof cancelId === 'number' && { cancelId }),
      icon: icon ? await pictureAt(icon) : undefined,
      logo: deps.logo(),
    })
    return { response }
  })

  requests.handle('openExternal', async (_, address): Promise<Outcome> => {
    const error = await deps.openers.openAddress(address)
    // An empty text means that the address was opened.
    if (!error) return { success: true }
    console.error('[openExternal] Error:', error)
    return { success: false, error }
  })
  requests.handle('revealInFinder', async (_, path, baseFolder, sessionId) => {
    // The first base under which the path exists wins. An absolute path or one from `~` means the
    // same place for each of them.
    for (const base of await basesOf(baseFolder ?? undefined, sessionId)) {
      const place = resolvePath(path, home, base)
      if (!(await exists(place))) continue
      const problem = await deps.openers.revealFile(place)
      // A file that is there but can't be shown rejects the request; `false` is kept for a path
      // that was not found.
      if (problem) throw new Error(problem)
      return true
    }
    console.log('[reveal-in-finder] File not found:', path)
    return false
  })

  requests.handle('openInEditor', async (_, folder, kind): Promise<RequestAnswer<'openInEditor'>> => {
    try {
      // An empty kind becomes `undefined`, which leaves the choice of editor to the settings.
      const editor = await openFolderInEditor(folder, deps.settings(), kind || undefined)
      console.log(`[open-in-editor] ${folder} is open in ${editor}`)
      return { success: true, editor }
    } catch (error) {
      console.error(`[open-in-editor] ${folder}:`, error)
      return { success: false, error: (error as Error).message }
    }
  })
  requests.handle(
    'openFileInEditor',
    async (_, path, baseFolder, line, column, sessionId): Promise<Outcome> => {
      try {
        // Thrown inside the `try`, so the page gets it as a failed outcome like the other errors.
        if (!baseFolder) throw new Error('The folder to open the file from is missing')
        let file: string | null = null
        // `??=` skips the search once a file is found, so the likeliest base wins and later ones
        // don't touch the disk. No base is `undefined` here, because `baseFolder` was checked
        // above.
        for (const base of await basesOf(baseFolder, sessionId))
          file ??= await findPrintedFile(path, home, base!)
        if (!file) return { success: false, error: `File not found: ${path}` }
        // With a session, the file may lie in another checkout, whose top is then opened in place
        // of the base folder.
        const project = sessionId ? await projectOf(file, baseFolder) : baseFolder
        await openFileInEditor(file, project, deps.settings(), line, column)
        console.log(`[open-file-in-editor] ${file} is open`)
        return { success: true }
      } catch (error) {
        console.error(`[open-file-in-editor] ${path}:`, error)
        return { success: false, error: (error as Error).message }
      }
    },
  )

  requests.handle('searchFiles', async (_, folder, words): Promise<FileSearchAnswer> => {
    try {
      // Comes first, so that a missing folder is told as an error and not mistaken for a search
      // without matches.
      await lookForFolder(folder)
      return { success: true, ...(await searchFiles(folder, words)) }
    } catch (error) {
      console.error('[searchFiles]', error)
      // The empty list lets a page go through `files` after a failure too.
      return { success: false, error: (error as Error).message, files: [] }
    }
  })
  requests.handle('searchContent', async (_, folder, query): Promise<ContentSearchAnswer> => {
    try {
      await lookForFolder(folder)
      return { success: true, ...(await searchContent(folder, query)) }
    } catch (error) {
      console.error('[searchContent]', error)
      return { success: false, error: (error as Error).message, results: [] }
    }
  })
  requests.handle('getFileTime', async (_, path) => {
    // A failing `stat` becomes null inside the call, so a missing file is answered with null and
    // not with a rejection.
    const found = await inTime(path, () => stat(path).catch(() => null))
    return found?.mtimeMs ?? null
  })
  // When `maxSize` is `undefined`, the reader's own limit applies, which differs for text and
  // pictures.
  requests.handle('readFileContent', (_, path, maxSize) => readFileContent(path, maxSize))
  requests.handle('readImageAsBase64', (_, path, maxSize) => readImageAsBase64(path, maxSize))

  requests.handle('checkTools', () => checkTools())
  requests.handle('validateShellPath', (_, shell) => validateShellPath(shell))
  requests.handle('validateEditorPath', async (_, command, folder) => {
    const question = { title: 'Select a folder to test the editor', buttonLabel: 'Test with this folder' }
    // The dialog opens when the request names no folder. If it is closed without a choice, null
    // goes on and the answer is `Test cancelled`.
    return validateEditorPath(command, folder || (await deps.dialogs.pickFolder(question)))
  })
}

async function lookForFolder(folder: string): Promise<void> {
  if (!(await exists(folder))) throw new Error(`The folder “${folder}” was not found.`)
}

/** Without the picture the box is shown all the same. */
async function pictureAt(path: string): Promise<string | undefined> {
  // A relative path is taken from the process's working folder, not from a session's. The usual
  // limit for pictures applies.
  const picture = await readImageAsBase64(resolve(path))
  return picture.success ? `data:${picture.mimeType};base64,${picture.data}` : undefined
}
