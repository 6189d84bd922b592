import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AppSettings } from '../../shared/records/settings'
import { execWithShell, runProgramWithShell, shellWord } from '../login-shell/login-shell'
import type { CommandFailure } from '../login-shell/run-command'

/** A program that is started with arguments, or a command line that they are added to. */
type Editor = { program: string; args?: string[] } | { commandLine: string }

type EditorSettings = Pick<AppSettings, 'defaultEditor' | 'customEditorPath'>

/** An editor may stay in front of its start command and write to it for as long as it runs. */
const NO_LIMIT = { maxOutputBytes: Number.POSITIVE_INFINITY }

const NO_CUSTOM_EDITOR = 'Custom editor path not configured'

/** Opens a folder. Answers the editor's kind once its start command has ended. */
export async function openFolderInEditor(
  folder: string,
  { defaultEditor, customEditorPath }: EditorSettings,
  kind = defaultEditor || 'vscode',
  platform = process.platform,
): Promise<string> {
  if (!existsSync(folder)) throw new Error(`The folder “${folder}” was not found.`)
  await start(folderEditor(kind, customEditorPath?.trim(), platform), ['.'], folder)
  return kind
}

function folderEditor(kind: string, custom: string | undefined, platform: NodeJS.Platform): Editor {
  if (kind === 'vscode') return { program: 'code' }
  if (kind === 'cursor') return { program: 'cursor' }
  if (kind === 'antigravity') {
    return platform === 'darwin'
      ? { program: 'open', args: ['-a', 'Antigravity'] }
      : { program: 'antigravity' }
  }
  if (kind !== 'custom') throw new Error(`Unknown editor type: ${kind}`)
  if (!custom) throw new Error(NO_CUSTOM_EDITOR)
  return isApplicationOpener(custom) ? { commandLine: custom } : { program: custom }
}

/** Opens a file beside its project's folder, at a line and column when they are given. */
export async function openFileInEditor(
  file: string,
  baseFolder: string,
  { defaultEditor, customEditorPath }: EditorSettings,
  line?: number,
  column?: number,
): Promise<void> {
  const custom = customEditorPath?.trim()
  const editor = fileEditor(defaultEditor || 'vscode', custom)
  const takesLine = 'program' in editor || !isApplicationOpener(editor.commandLine)
  const location = [file, line, line && column].filter(Boolean).join(':')
  await start(editor, line && takesLine ? [baseFolder, '-g', location] : [baseFolder, file])
}

function fileEditor(kind: string, custom: string | undefined): Editor {
  if (kind === 'vscode') return { program: 'code' }
  if (kind === 'cursor' || kind === 'antigravity') return { program: kind }
  if (kind !== 'custom') throw new Error(`Unknown editor: ${kind}`)
  if (!custom) throw new Error(NO_CUSTOM_EDITOR)
  return { commandLine: custom }
}

/** Runs an editor's command as the person wrote it on a folder, to see whether it works. */
export async function tryEditorCommand(commandLine: string, folder: string): Promise<void> {
  await start({ commandLine }, [folder])
}

/** The system's program that opens applications, which knows no lines. */
function isApplicationOpener(command: string): boolean {
  return command.startsWith('open -a')
}

/** What a shell ends with when it finds no such program. */
const NOT_FOUND = 127

/** On macOS, these commands are on the PATH only once the person has had the editor put them there. */
const INSIDE_APPLICATIONS: Readonly<Record<string, string | undefined>> = {
  code: 'Visual Studio Code.app/Contents/Resources/app/bin/code',
  cursor: 'Cursor.app/Contents/Resources/app/bin/cursor',
}

function findInApplications(command: string): string | undefined {
  const place = INSIDE_APPLICATIONS[command]
  if (!place) return undefined
  return [join(homedir(), 'Applications'), '/Applications']
    .map(folder => join(folder, place))
    .find(existsSync)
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
    const program = 'program' in editor && findInApplications(editor.program)
    if (program) return start({ program }, args, cwd)
    const name = 'program' in editor ? editor.program : editor.commandLine.split(' ', 1)[0]
    throw new Error(`“${name}” was not found.`, { cause: error })
  }
}
