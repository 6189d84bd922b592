import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AppSettings } from '../../shared/records/settings'
import { exists } from '../disk/paths'
import { execWithShell, runProgramWithShell, shellWord } from '../login-shell/login-shell'
import type { CommandFailure } from '../login-shell/run-command'

/** A program that is started with arguments, or a command line that they are added to. */
type Editor = { program: string; args?: string[] } | { commandLine: string }

type EditorSettings = Pick<AppSettings, 'defaultEditor' | 'customEditorPath'>

/** An editor may stay in front of its start command and write to it for as long as it runs. */
const NO_LIMIT = { maxOutputBytes: Number.POSITIVE_INFINITY }

/** Opens a folder. Answers the editor's kind once its start command has ended. */
export async function openFolderInEditor(
  folder: string,
  { defaultEditor, customEditorPath }: EditorSettings,
  kind = defaultEditor || 'vscode',
  platform = process.platform,
): Promise<string> {
  if (!(await exists(folder))) throw new Error(`The folder “${folder}” was not found.`)
  const editor =
    kind === 'antigravity' && platform === 'darwin'
      ? { program: 'open', args: ['-a', 'Antigravity'] }
      : await findEditor(kind, customEditorPath, 'Unknown editor type')
  await start(editor, ['.'], folder)
  return kind
}

async function findEditor(kind: string, custom: string | undefined, unknown: string): Promise<Editor> {
  if (kind === 'vscode') return { program: 'code' }
  if (kind === 'cursor' || kind === 'antigravity') return { program: kind }
  if (kind !== 'custom') throw new Error(`${unknown}: ${kind}`)
  if (!custom?.trim()) throw new Error('Custom editor path not configured')
  return customEditor(custom.trim())
}

/** The person may have written a program's path, which may hold blanks, or a command line. */
async function customEditor(text: string): Promise<Editor> {
  return text.startsWith('/') && (await exists(text)) ? { program: text } : { commandLine: text }
}

/** An editor that doesn't know how it is told a line ends at once. One that fails later was used, and is not opened again. */
const REFUSES_WITHIN_MS = 5000

/** Opens a file beside its project's folder, at a line and column when they are given. */
export async function openFileInEditor(
  file: string,
  baseFolder: string,
  { defaultEditor, customEditorPath }: EditorSettings,
  line?: number,
  column?: number,
): Promise<void> {
  const editor = await findEditor(defaultEditor || 'vscode', customEditorPath, 'Unknown editor')
  const takesLine = 'program' in editor || !isApplicationOpener(editor.commandLine)
  const location = [file, line, line && column].filter(Boolean).join(':')
  if (!line || !takesLine) return start(editor, [baseFolder, file])
  const startedAt = performance.now()
  const place = namesLinesApart(editor)
    ? ['--line', String(line), ...(column ? ['--column', String(column)] : []), file]
    : ['-g', location]
  try {
    await start(editor, [baseFolder, ...place])
  } catch (error) {
    const isRefusal = defaultEditor === 'custom' && performance.now() - startedAt < REFUSES_WITHIN_MS
    if (!isRefusal) throw error
    await start(editor, [baseFolder, file])
  }
}

/** Runs an editor's command as the person wrote it on a folder, to see whether it works. */
export async function tryEditorCommand(command: string, folder: string): Promise<void> {
  await start(await customEditor(command.trim()), [folder])
}

/** The system's program that opens applications, which knows no lines. */
function isApplicationOpener(command: string): boolean {
  return command.startsWith('open -a')
}

const INTELLIJ_KIND =
  /(?:^|\/)(?:idea|webstorm|phpstorm|pycharm|rubymine|clion|goland|rider|rustrover|datagrip|dataspell|aqua|studio)(?:64)?(?:\.sh)?$/

/** IntelliJ and its kind take a file's line right before the file. */
function namesLinesApart(editor: Editor): boolean {
  const program = 'program' in editor ? editor.program : editor.commandLine.split(' ', 1)[0]!
  return INTELLIJ_KIND.test(program)
}

/** What a shell ends with when it finds no such program. */
const NOT_FOUND = 127

/** On macOS, these commands are on the PATH only once the person has had the editor put them there. */
const INSIDE_APPLICATIONS: Readonly<Record<string, string | undefined>> = {
  code: 'Visual Studio Code.app/Contents/Resources/app/bin/code',
  cursor: 'Cursor.app/Contents/Resources/app/bin/cursor',
}

async function findInApplications(command: string): Promise<string | undefined> {
  const place = INSIDE_APPLICATIONS[command]
  if (!place) return undefined
  for (const folder of [join(homedir(), 'Applications'), '/Applications']) {
    const program = join(folder, place)
    if (await exists(program)) return program
  }
  return undefined
}

async function start(editor: Editor, args: string[], cwd?: string): Promise<void> {
  try {
    if ('program' in editor) {
      await runProgramWithShell(editor.program, [...(editor.args ?? []), ...args], { cwd, ...NO_LIMIT })
    } else {
      await execWithShell([editor.commandLine, ...args.map(shellWord)].join(' '), { cwd, ...NO_LIMIT })
    }
  } catch (error) {
    if ((error as CommandFailure).code !== NOT_FOUND) throw error
    if ('commandLine' in editor) {
      // A program's name may hold blanks, too.
      return start({ program: editor.commandLine }, args, cwd)
    }
    const program = await findInApplications(editor.program)
    if (program) return start({ program }, args, cwd)
    throw new Error(`“${editor.program}” was not found.`, { cause: error })
  }
}
