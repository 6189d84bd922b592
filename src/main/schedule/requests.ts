/*
 * Connects the pages' requests for scheduled prompts and loops to the services that do the work.
 * Each request that is answered runs its step through one wrapper, which makes a returned value a
 * success and a thrown error a failure with its message. Refusals that the cron service returns as
 * values are thrown first, so they take the same path.
 */
import type { WindowRequests } from '../../bridge/types'
import type { Result } from '../../shared/records/results'
import { type AutocronJobView, CRON_MADE_IN_WINDOW } from '../../shared/schedule/jobs'
import type { CronService } from './cron-service'
import type { LoopManager } from './loop-manager'
import type { LoopPage } from './loop-page'

const COMMAND_MAX = 200

/** What the pages ask of the scheduled prompts. */
export function registerCronRequests(requests: WindowRequests, crons: CronService): void {
  requests.handle('listCrons', () => resultOf(() => crons.state()))
  requests.handle('createCron', (_, input) =>
    resultOf(() => cronOf(crons.create(input ?? {}, CRON_MADE_IN_WINDOW))),
  )
  requests.handle('updateCron', (_, id, input) => resultOf(() => cronOf(crons.update(id, input ?? {}))))
  requests.handle('removeCron', (_, id) => resultOf(() => crons.remove(id)))
  requests.handle('runCron', (_, id) => resultOf(() => crons.runNow(id)))
  requests.handle('openCronSession', (_, sessionId, terminal) =>
    resultOf(() => crons.openSession(sessionId, terminalHint(terminal))),
  )
}

/** What the pages ask of the loops. */
export function registerLoopRequests(requests: WindowRequests, loops: LoopManager, page: LoopPage): void {
  // Nothing is answered here, so no result is built; the caller goes along because the page
  // accepts only the main window's.
  requests.listen('setLoopPageActive', (caller, active) => page.setActive(caller, active))
  requests.handle('listLoops', () => resultOf(() => loops.getState(), 'loop-list'))
  requests.handle('promoteToLoop', (_, id) => resultOf(() => loops.promote(id), 'loop-promote'))
  requests.handle('openLoopTerminal', (_, id) => resultOf(() => loops.openTerminal(id), 'loop-open-terminal'))
  // A loop that is gone gives a success with null as its data, not a failure.
  requests.handle('restartLoop', (_, id) => resultOf(() => loops.restart(id), 'loop-restart'))
  requests.handle('removeLoopProject', (_, id) => resultOf(() => loops.remove(id), 'loop-remove'))
  requests.handle('getLoopConfig', () => resultOf(() => loops.getConfig(), 'loop-get-config'))
  requests.handle('setLoopConfig', (_, config) => resultOf(() => loops.setConfig(config), 'loop-set-config'))
}

async function resultOf<Data>(step: () => Data | Promise<Data>, logAs?: string): Promise<Result<Data>> {
  try {
    // Calling the step inside the try and awaiting it there catches an immediate throw as well as
    // a later rejection.
    return { success: true, data: await step() }
  } catch (error) {
    if (logAs) console.error(`[${logAs}] ERROR:`, error)
    return { success: false, error: (error as Error).message }
  }
}

function cronOf(edited: ReturnType<CronService['create']>): AutocronJobView {
  if (edited.ok) return edited.cron
  throw new Error(edited.message)
}

function terminalHint(terminal: unknown): { command?: string } | undefined {
  if (typeof terminal !== 'object' || terminal === null) return undefined
  const { command } = terminal as { command?: unknown }
  // An object without a text command still gives a hint, though an empty one; a command of 250
  // characters keeps its first 200.
  return typeof command === 'string' ? { command: command.slice(0, COMMAND_MAX) } : {}
}
