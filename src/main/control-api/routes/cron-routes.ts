/*
 * Connects the HTTP paths for scheduled prompts with whatever service runs them. Handlers are
 * wrapped in two layers: the outer one refuses when there is no service, the inner one resolves
 * the reference in the path to a job id. The service reports a rejected change as a value, which
 * is turned into a refusal here. Bodies are reduced to a fixed list of fields, whose values are
 * left for the service to check.
 */
import { CRON_MADE_IN_WINDOW } from '../../../shared/schedule/jobs'
import { Refusal } from '../../refusal'
import { InvalidParams } from './fields'
import { Created, type Route, type RouteInput, route } from './route'

/** What is needed of whoever runs prompts on a schedule. Fields that are undefined keep the job's values. */
export interface Crons {
  state(): { crons: readonly unknown[]; runs: readonly unknown[] }
  /** By id or name. */
  get(reference: string): CronView | null | undefined
  create(fields: CronFields, createdBy: string): CronChange
  /**
   * Takes the id and not a name, unlike get, so references are resolved before this is called.
   */
  update(id: string, fields: Partial<CronFields>): CronChange
  remove(id: string): boolean
  runs(id: string): readonly unknown[]
  /** Answers the run once it has started. */
  runNow(id: string): Promise<unknown>
}

interface CronView {
  id: string
}

/**
 * A rejected change comes back with its message instead of being thrown, so each result has to go
 * through changed before its job is used.
 */
type CronChange = { ok: true; cron: CronView } | { ok: false; message: string }

/** As they were sent. */
type CronFields = Record<(typeof CRON_FIELDS)[number], unknown>

/**
 * Serves both as the source of the CronFields type and as the filter for bodies. A field that is
 * not listed here is dropped without an error.
 */
const CRON_FIELDS = [
  'name',
  'schedule',
  'mode',
  'agent',
  'template',
  'cwd',
  'loopProjectId',
  'prompt',
  'missed',
  'enabled',
] as const

export function cronRoutes(service: Crons | undefined): Route[] {
  // The service is looked for at each request and not when the routes are made, so the paths exist
  // without it too and answer with a refusal.
  const withCrons = (answer: (crons: Crons, input: RouteInput) => unknown) => (input: RouteInput) => {
    if (service) return answer(service, input)
    throw new Refusal('not_found', 'Autocron is not available in this build.')
  }
  // Handlers get the job's own id even when the path held its name, and they run only if the job
  // was found.
  const withCron = (answer: (crons: Crons, id: string, input: RouteInput) => unknown) =>
    withCrons((crons, input) => {
      const reference = input.params['cron']!
      const cron = crons.get(reference)
      if (cron) return answer(crons, cron.id, input)
      throw new Refusal('cron_not_found', `No autocron job "${reference}".`)
    })
  // Sends `enabled` alone; the fields left out keep their values, so pausing does not disturb the
  // schedule or the prompt.
  const switched = (enabled: boolean) =>
    withCron((crons, id) => ({ cron: changed(crons.update(id, { enabled })) }))

  return [
    route(
      'GET',
      '/v1/crons',
      'Lists the scheduled prompts and their latest runs.',
      withCrons(crons => crons.state()),
    ),
    route(
      'POST',
      '/v1/crons',
      'Schedules a `prompt` under a `name`. `schedule` has the five fields of cron. Each run opens a session in the folder `cwd` with an `agent` (a command) or a `template`; with the `mode` attach it goes to the loop of `loopProjectId`. Also: `missed`, `enabled`, and `runNow` for a run at once.',
      withCrons(async (crons, { body, client }) => {
        // runNow is no field of the job. It is checked before create, so that a wrong value does
        // not leave a job behind.
        const { runNow } = body
        if (runNow !== undefined && typeof runNow !== 'boolean') {
          throw new InvalidParams('runNow must be true or false.')
        }
        // The person's own jobs run also while the API is off.
        const createdBy = client === CRON_MADE_IN_WINDOW ? 'api' : client
        // A client that bears the name kept for jobs made in the window is recorded as 'api', so a
        // job made over HTTP does not count as the person's own.
        const cron = changed(crons.create(cronFields(body), createdBy))
        if (!runNow) return new Created({ cron })
        const run = await crons.runNow(cron.id)
        // The job is read again, as starting a run may have changed it. If it is gone by then, the
        // one from create is answered.
        return new Created({ cron: crons.get(cron.id) ?? cron, run })
      }),
    ),
    route(
      'GET',
      '/v1/crons/:cron',
      'Reads a scheduled prompt.',
      withCron((crons, id) => ({ cron: crons.get(id) })),
    ),
    route(
      'POST',
      '/v1/crons/:cron',
      'Changes those fields of a scheduled prompt that are sent.',
      withCron((crons, id, { body }) => ({ cron: changed(crons.update(id, cronFields(body))) })),
    ),
    route(
      'DELETE',
      '/v1/crons/:cron',
      'Removes a scheduled prompt with its runs.',
      withCron((crons, id) => ({ removed: crons.remove(id) })),
    ),
    route(
      'GET',
      '/v1/crons/:cron/runs',
      'Lists the runs of a scheduled prompt, the latest first.',
      withCron((crons, id) => ({ runs: crons.runs(id) })),
    ),
    route(
      'POST',
      '/v1/crons/:cron/run',
      'Runs a scheduled prompt now.',
      withCron(async (crons, id) => ({ run: await crons.runNow(id) })),
    ),
    route('POST', '/v1/crons/:cron/pause', 'Pauses a scheduled prompt.', switched(false)),
    route('POST', '/v1/crons/:cron/resume', 'Lets a paused prompt run again.', switched(true)),
  ]
}

/**
 * All ten names are in the result, with undefined for those not sent. The body { enabled: false }
 * gives false for `enabled` and undefined for the other nine, which an update leaves alone. Null
 * is passed on as null.
 */
function cronFields(body: RouteInput['body']): CronFields {
  return Object.fromEntries(CRON_FIELDS.map(field => [field, body[field]])) as CronFields
}

function changed(change: CronChange): CronView {
  if (change.ok) return change.cron
  throw new Refusal('bad_request', change.message)
}
