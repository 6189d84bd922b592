import { openSettings } from './settings/open-settings'
import { showToast } from './ui/notices/toast'

/** What people open from the window in other programs. When that fails, a notice says why, and the answer is false. */

/** A file as programs print it, such as src/app.py:42:7. */
interface FilePlace {
  path: string
  line?: number
  column?: number
}

const NO_FILE = 'File not found'
const POSITION = /:(\d+)(?::(\d+))?$/

function readFilePlace(text: string): FilePlace {
  const [suffix = '', line, column] = POSITION.exec(text) ?? []
  return {
    path: text.slice(0, text.length - suffix.length),
    line: line ? Number(line) : undefined,
    column: column ? Number(column) : undefined,
  }
}

export function handleOpenInEditor(folder: string): Promise<boolean> {
  return sayWhyNot(async () => problemOf(await window.api.openInEditor(folder)), true)
}

/** With a session's id, what the program in its terminal means by the path. */
export function openFileInEditor(
  { path, line, column }: FilePlace,
  cwd: string,
  sessionId?: string,
): Promise<boolean> {
  const open = () => window.api.openFileInEditor(path, cwd, line, column, sessionId)
  return sayWhyNot(async () => problemOf(await open()), true)
}

/** A terminal that has printed the name of a file. */
export interface Printer {
  sessionId: string
  cwd: string
}

/** Opens the first of the texts that names a file. */
export function openInEditor(candidates: readonly string[], { sessionId, cwd }: Printer): Promise<boolean> {
  return sayWhyNot(async () => {
    const problems: string[] = []
    for (const { path, line, column } of candidates.map(readFilePlace)) {
      const problem = problemOf(await window.api.openFileInEditor(path, cwd, line, column, sessionId))
      if (problem === null) return null
      problems.push(problem)
    }
    // A file that exists and doesn't open says more than a guess that names none.
    return problems.find(problem => !problem.startsWith(NO_FILE)) ?? problems[0] ?? null
  }, true)
}

export function revealFolder(folder: string): Promise<boolean> {
  return sayWhyNot(async () =>
    (await window.api.revealInFinder(folder)) ? null : `The folder “${folder}” was not found.`,
  )
}

/** Shows the first of the texts that names a file or a folder in the system's file manager. */
export function revealInFinder(candidates: readonly string[], { sessionId, cwd }: Printer): Promise<boolean> {
  return sayWhyNot(async () => {
    for (const candidate of candidates) {
      if (await window.api.revealInFinder(readFilePlace(candidate).path, cwd, sessionId)) return null
    }
    return `“${candidates[0]}” was not found.`
  })
}

export function openAddress(address: string): Promise<boolean> {
  return sayWhyNot(async () => problemOf(await window.api.openExternal(address)))
}

const problemOf = (answer: { success: true } | { success: false; error: string }) =>
  answer.success ? null : answer.error

async function sayWhyNot(open: () => Promise<string | null>, inEditor = false): Promise<boolean> {
  const problem = await open().catch((error: Error) => error.message)
  if (problem === null) return true
  console.error('Could not be opened:', problem)
  const isEditorsFault = inEditor && !problem.startsWith(NO_FILE) && !problem.startsWith('The folder')
  showToast({
    tone: 'failed',
    text: problem,
    ...(isEditorsFault && { action: { label: 'Choose Editor', onPress: () => openSettings('editor') } }),
  })
  return false
}
