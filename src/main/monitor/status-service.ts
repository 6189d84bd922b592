/*
 * Answers what the status command reports and runs actions on the rows of its queues. Callers of
 * `report` share a run that is under way, while `act` starts one of its own and runs the action
 * command only if that fresh report still offers the action. Reasons against an action that are
 * foreseen here come back as a refusal with a code, not as an exception. The settings are read
 * anew at each call, so a change needs no new service.
 */
import type { StatusCommandResult, StatusReport } from '../../shared/status-report'
import { afterDash, lastLine, runStatusAction, runStatusCommand } from './status-command'
import { isPlainId } from './status-report'

export interface StatusService {
  /** Runs the status command, if there is one. Who asks meanwhile gets the same answer. */
  report(): Promise<StatusCommandResult>
  /** Does something about one row of a queue, provided that the row offers it right now. */
  act(source: string, item: string, action: string): Promise<QueueActionResult>
}

type QueueActionResult =
  { ok: true; source: string; item: string; action: string; output: string; durationMs: number } | Refusal

interface Refusal {
  ok: false
  code: string
  message: string
}

/** `settings` answers the command lines that the person has set, each time it is called. */
export function createStatusService(
  settings: () => { command?: string; actionCommand?: string },
): StatusService {
  const current = () => {
    const { command, actionCommand } = settings()
    return { command: command?.trim(), actionCommand: actionCommand?.trim() }
  }
  let running: Promise<StatusCommandResult> | undefined
  const actionsRunning = new Set<string>()

  const report = async (): Promise<StatusCommandResult> => {
    const { command, actionCommand } = current()
    if (!command) return { configured: false }
    // Cleared on failure too, or every later caller would get that same old answer.
    running ??= runStatusCommand(command).finally(() => {
      running = undefined
    })
    const result = await running
    // Added for each caller, not in the shared run, as the action command may have been set in
    // between.
    return result.configured && result.ok ? { ...result, actionsEnabled: Boolean(actionCommand) } : result
  }

  const act = async (source: string, item: string, action: string): Promise<QueueActionResult> => {
    const { command, actionCommand } = current()
    if (!command) return refuse('not_configured', 'No status command in Settings › General.')
    if (!actionCommand) {
      const message = 'No action command in Settings › General — every queue is read only.'
      return refuse('actions_off', message)
    }
    // Has to come before the key is built: plain ids hold no slash, so two different requests
    // can't make the same key.
    if (![source, item, action].every(isPlainId)) {
      return refuse('bad_request', 'source, item and action must be plain ids.')
    }
    const key = `${source}/${item}/${action}`
    if (actionsRunning.has(key)) {
      return refuse('action_in_progress', `“${action}” on “${item}” is already running.`)
    }
    // Nothing is awaited between the look into the set and this line, so two calls at once can't
    // both get through.
    actionsRunning.add(key)
    try {
      // Not one that runs already: the queue may have changed since it looked.
      const fresh = await runStatusCommand(command)
      if (!fresh.ok) return refuse('status_command_failed', fresh.error)
      const refusal = whyNot(fresh.report, source, item, action)
      if (refusal) return refusal

      const { exitCode, output, durationMs } = await runStatusAction(actionCommand, source, item, action)
      if (exitCode === 0) return { ok: true, source, item, action, output, durationMs }
      // The exit code may also be `timeout`, which gives `exit timeout`. Of the output, the last
      // line is shown.
      return refuse('action_failed', `exit ${exitCode}${afterDash(lastLine(output))}`)
    } finally {
      actionsRunning.delete(key)
    }
  }
  return { report, act }
}

/**
 * Goes from the queue to the row to the action, so the message names the first thing that is
 * missing. Null means that the action may run.
 */
function whyNot({ sources }: StatusReport, source: string, item: string, action: string): Refusal | null {
  const queue = sources.find(({ id }) => id === source)
  if (!queue) return refuse('queue_not_found', `No queue “${source}” in the report.`)
  // A queue whose state the parser didn't know ends up here as well.
  if (queue.state === 'error') {
    return refuse('queue_unreadable', `Queue “${source}” could not be read: ${queue.summary}`)
  }
  const row = queue.items.find(({ id }) => id === item)
  if (!row) return refuse('queue_item_not_found', `Queue “${source}” has no row “${item}” now.`)
  // The parser has already dropped what the queue itself doesn't list, so the row alone decides.
  if (row.actions.includes(action)) return null
  const message =
    queue.actions.length === 0
      ? `Queue “${source}” is read only.`
      : `Row “${item}” does not offer “${action}” now.`
  return refuse('action_not_offered', message)
}

function refuse(code: string, message: string): Refusal {
  return { ok: false, code, message }
}
