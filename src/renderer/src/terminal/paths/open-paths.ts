/** A file as programs print it, such as src/app.py:42:7. */
export interface FilePlace {
  path: string
  line?: number
  column?: number
}

const POSITION = /:(\d+)(?::(\d+))?$/

export function readFilePlace(text: string): FilePlace {
  const [suffix = '', line, column] = POSITION.exec(text) ?? []
  return {
    path: text.slice(0, text.length - suffix.length),
    line: line ? Number(line) : undefined,
    column: column ? Number(column) : undefined,
  }
}

export async function openFileInEditor({ path, line, column }: FilePlace, cwd: string) {
  const answer = await window.api.openFileInEditor(path, cwd, line, column)
  return answer as { success: boolean; error?: string }
}

/** Opens the first of the texts that names a file. */
export async function openInEditor(candidates: readonly string[], cwd: string): Promise<void> {
  for (const candidate of candidates) {
    if ((await openFileInEditor(readFilePlace(candidate), cwd)).success) return
  }
}

/** Shows the first of the texts that names a file or a folder in the system's file manager. */
export async function revealInFinder(candidates: readonly string[], cwd: string): Promise<void> {
  for (const candidate of candidates) {
    if (await window.api.revealInFinder(readFilePlace(candidate).path, cwd)) return
  }
}
