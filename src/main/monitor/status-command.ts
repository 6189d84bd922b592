/*
 * Runs the person's own commands through the login shell, within limits of time and output, and
 * turns the outcome into a plain result. A status command has to print a report, while an action
 * only hands back its exit code and the end of its text. Both share one helper that makes a failed
 * start look like a run without a status.
 */
import { basename } from 'node:path'
import type { StatusCommandResult } from '../../shared/status-report'
import { runDetachedShell, type ShellRun } from '../login-shell/detached-shell'
import { loginShell } from '../login-shell/login-shell'
import { parseStatusReport } from './status-report'

const STATUS_COMMAND_TIMEOUT_MS = 20_000
const STATUS_ACTION_TIMEOUT_MS = 30_000
/**
 * The error text in runStatusCommand names this limit as 2 MB, so the two have to change together.
 */
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024
const MAX_COMPLAINT = 200
const MAX_ACTION_OUTPUT = 2_000

type CommandResult = Extract<StatusCommandResult, { configured: true }>

/** Runs the person's status command once and reads the report that it prints. */
export async function runStatusCommand(
  command: string,
  timeoutMs = STATUS_COMMAND_TIMEOUT_MS,
): Promise<CommandResult> {
  const begun = performance.now()
  const run = await runInLoginShell([command], timeoutMs)
  const durationMs = Math.round(performance.now() - begun)
  const failed = (error: string): CommandResult => ({ configured: true, ok: false, error, durationMs })

  // Being stopped is checked before parsing, or else the format would be blamed for output that
  // was cut short.
  if (run.stoppedBy === 'output') return failed('output is larger than 2 MB')
  if (run.stoppedBy === 'time') return failed(`timed out after ${Math.round(timeoutMs / 1000)}s`)
  const read = parseStatusReport(run.stdout)
  // A readable report counts even if the command ended with a status other than 0.
  if ('report' in read) {
    return { configured: true, ok: true, report: read.report, durationMs, actionsEnabled: false }
  }
  const exit = run.status === 0 ? '' : ` (exit ${run.status ?? '?'})`
  // With status 1 and "no network" as the last line of stderr, the message ends in " (exit 1) — no
  // network".
  return failed(`${read.error}${exit}${afterDash(lastLine(run.stderr).slice(0, MAX_COMPLAINT))}`)
}

interface StatusActionRun {
  exitCode: number | 'timeout'
  /** The end of what it printed. */
  output: string
  durationMs: number
}

/** Runs the person's action command, which finds the three ids behind its own arguments. */
export async function runStatusAction(
  actionCommand: string,
  source: string,
  item: string,
  action: string,
  timeoutMs = STATUS_ACTION_TIMEOUT_MS,
): Promise<StatusActionRun> {
  // In fish, the arguments begin with the name.
  const allArguments = basename(loginShell()) === 'fish' ? '$argv[2..-1]' : '"$@"'
  const begun = performance.now()
  // The ids travel as arguments, so the shell doesn't parse them as code. 'status-action' takes
  // the place of $0, which "$@" leaves out, so the command's added arguments begin with `source`.
  const run = await runInLoginShell(
    [`${actionCommand} ${allArguments}`, 'status-action', source, item, action],
    timeoutMs,
  )
  // A run without a status counts as 1. Since stderr comes last, cutting from the front keeps the
  // complaints.
  return {
    exitCode: run.stoppedBy === 'time' ? 'timeout' : (run.status ?? 1),
    output: `${run.stdout.trim()}\n${run.stderr.trim()}`.trim().slice(-MAX_ACTION_OUTPUT),
    durationMs: Math.round(performance.now() - begun),
  }
}

/** A shell that can't be started says so like one that has. */
function runInLoginShell(command: string[], timeoutMs: number): Promise<ShellRun> {
  const limits = { timeoutMs, maxOutputBytes: MAX_OUTPUT_BYTES }
  return runDetachedShell(loginShell(), ['-l', '-c', ...command], limits).catch((error: Error) => ({
    stdout: '',
    stderr: error.message,
    status: null,
    stoppedBy: null,
  }))
}

/**
 * Splitting gives at least one element, so empty text yields an empty line, to which afterDash
 * adds no dash.
 */
export const lastLine = (text: string) => text.trim().split('\n').at(-1)!
export const afterDash = (text: string) => text && ` — ${text}`
