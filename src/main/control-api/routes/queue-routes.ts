/*
 * Offers the queues of a status command over HTTP. `withQueues` wraps both handlers, so they run
 * with a service at hand, and failed results of that service become a `Refusal` with a code.
 */
import type { StatusService } from '../../monitor/status-service'
import { Refusal } from '../../refusal'
import { type Route, type RouteInput, route } from './route'

export function queueRoutes(service: StatusService | undefined): Route[] {
  // The routes exist without a service too and then refuse when asked, not when the table is
  // built.
  const withQueues =
    (answer: (queues: StatusService, input: RouteInput) => Promise<unknown>) => (input: RouteInput) => {
      if (service) return answer(service, input)
      throw new Refusal('not_found', 'Queues are not available in this build.')
    }
  return [
    route(
      'GET',
      '/v1/queues',
      "Runs the person's status command and answers its report.",
      withQueues(async queues => {
        const result = await queues.report()
        // This comes before `ok`, because an unconfigured result is `{ configured: false }` and
        // has no error to show.
        if (!result.configured) {
          throw new Refusal('not_configured', 'No status command in Settings › General.')
        }
        if (!result.ok) throw new Refusal('status_command_failed', result.error)
        const { report, actionsEnabled, durationMs } = result
        return { report, actionsEnabled, durationMs }
      }),
    ),
    route(
      'POST',
      '/v1/queues/:source/:item/:action',
      'Does something about one row of a queue, if the row offers it.',
      withQueues(async (queues, { params }) => {
        const result = await queues.act(params['source']!, params['item']!, params['action']!)
        if (!result.ok) throw new Refusal(result.code, result.message)
        return result
      }),
    ),
  ]
}
