/*
 * Measures how long a list of sessions takes over HTTP, first with quiet shells and then with all
 * of them printing, and how long the requests of ten clients hold up this process. Server and
 * terminals live on the main thread while a worker sends the requests, so that the clients' own
 * work does not show as a pause. The quiet lists have to be done before the printing begins, for
 * it does not stop until the terminals are killed.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { startControlApi } from './control-api-service'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'

const SESSIONS = 50
const ROWS = 40
const CLIENTS = 10
/** Short ones: whatever else keeps the machine busy spoils a few of them only. */
const RUNS = 25
const PRINT =
  'i=0; while :; do i=$((i+1)); echo "$i the quick brown fox jumps over the lazy dog and on it goes"; sleep 0.2; done\r'

/** Clients have a thread of their own, as they have a process of their own in real life. */
const CLIENT = `
  const { parentPort, workerData: { url, token, clients, ids } } = require('node:worker_threads')
  const ask = async (method, path, body) => {
    const headers = { authorization: 'Bearer ' + token }
    const answer = await fetch(url + path, { method, headers, body: body && JSON.stringify(body) })
    if (!answer.ok) throw new Error(await answer.text())
    return answer.json()
  }
  const list = async () => {
    const begun = performance.now()
    const sessions = await ask('GET', '/v1/sessions?scope=all')
    if (sessions.length !== ids.length) throw new Error('Not all sessions are listed')
    return performance.now() - begun
  }
  parentPort.on('message', async what => {
    const times = []
    if (what === 'list') for (let turn = 0; turn < 50; turn++) times.push(await list())
    else await Promise.all(ids.slice(0, clients).map(async id => {
      times.push(await list())
      await ask('POST', '/v1/sessions/' + id + '/wait', { timeoutMs: 200 })
    }))
    parentPort.postMessage(times)
  })`

/** What agents that look after many sessions cost the terminals. */
export default async function controlApi(): Promise<Measurement[]> {
  const { log } = console
  console.log = () => {}
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const { host, mirror, server, ids } = startControlApi(folder, SESSIONS)
  let client: Worker | undefined
  try {
    for (const id of ids) host.createTerminal(id, tmpdir(), 120, ROWS, '/bin/sh')
    // Port 0 lets the system choose a free one. The answer holds the address to use.
    const { url, token } = await server.apply({ enabled: true, port: 0 })
    client = new Worker(CLIENT, { eval: true, workerData: { url, token, clients: CLIENTS, ids } })
    // Answers carry no mark of their question, so ask one thing at a time and wait for it. An
    // error that ends the worker rejects the wait instead of leaving it open.
    const ask = async (what: string): Promise<number[]> => {
      client!.postMessage(what)
      return (await once(client!, 'message'))[0]
    }
    while (ids.some(id => mirror.screen(id).length === 0)) await wait(100)
    await wait(1000)
    // The first fifty lists only warm up both sides and are thrown away.
    await ask('list')
    const quiet = median(await ask('list'))

    for (const id of ids) host.writeInput(id, PRINT)
    // The cursor's row is empty.
    while (ids.some(id => mirror.screen(id).length < ROWS - 1)) await wait(100)
    const busy = median(await ask('list'))
    const pauses: number[] = []
    // Only the pause of this thread counts here. The times that the clients report are dropped.
    for (let run = 0; run < RUNS; run++) pauses.push(await longestPause(() => ask('work')))
    return [
      { name: `a list of ${SESSIONS} quiet sessions`, value: quiet, unit: 'ms', atMost: 10 },
      { name: `a list of ${SESSIONS} sessions that all print`, value: busy, unit: 'ms', atMost: 10 },
      {
        name: `${CLIENTS} clients list and wait: longest pause`,
        value: median(pauses),
        unit: 'ms',
        atMost: 20,
      },
    ]
  } finally {
    // The client goes first, so that it has no request under way when the server stops.
    await client?.terminate()
    await server.stop()
    await host.killAll()
    mirror.disposeAll()
    rmSync(folder, { recursive: true, force: true })
    console.log = log
  }
}
