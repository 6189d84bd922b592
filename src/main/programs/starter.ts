import { type Program, startHere } from './program'
import type { FromStarter, Stream, ToStarter } from './start-program'

/**
 * A process that does nothing but start programs for the main process, which would stand still with all its terminals
 * until each of them runs.
 */

const programs = new Map<number, Program>()
const starting = new Set<Promise<unknown>>()
/** By program and stream, what goes on once the main process has heard the last piece. */
const heard = new Map<string, () => void>()

process.on('message', (message: ToStarter) => {
  const { id } = message
  if ('call' in message) void start(message)
  else if ('heard' in message) heard.get(`${id} ${message.heard}`)?.()
  else if ('write' in message)
    void programs
      .get(id)
      ?.write(message.write)
      .then(() => tell({ id, isWritten: true }))
  else programs.get(id)?.kill(message.signal)
})
process.once('disconnect', async () => {
  // What was asked for last may be there to outlive the main process.
  await Promise.allSettled(starting)
  process.exit()
})
// Ctrl+C and logging out reach all processes. The main process still needs programs to end well.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {})
tell({ isReady: true })

async function start({ id, call, streams }: Extract<ToStarter, { call: unknown }>): Promise<void> {
  const relay = (stream: Stream) => (piece: Buffer) =>
    new Promise<void>(resolve => {
      heard.set(`${id} ${stream}`, resolve)
      tell({ id, stream, piece })
    })
  const beginning = startHere(call, Object.fromEntries(streams.map(name => [name, relay(name)])))
  starting.add(beginning)
  try {
    const program = await beginning.finally(() => starting.delete(beginning))
    programs.set(id, program)
    tell({ id, pid: program.pid })
    tell({ id, end: await program.ended })
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException
    tell({ id, failure: { message, code } })
  } finally {
    programs.delete(id)
    for (const name of streams) heard.delete(`${id} ${name}`)
  }
}

function tell(message: FromStarter): void {
  // Nobody listens any more when the main process has just ended.
  process.send!(message, () => {})
}
