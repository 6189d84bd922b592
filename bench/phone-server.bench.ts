import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { setupPhone } from '../src/main/composition/phone'
import { PHONE_API } from '../src/shared/phone/api'
import type { PhoneState } from '../src/shared/phone/state'
import { startControlApi } from './control-api-service'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'

const SESSIONS = 200
const PHONES = 10
const RUNS = 15
/**
 * Used for the quiet wait and for following alike, so both pauses are normally looked for over a
 * similar stretch of time.
 */
const FOLLOWED_MS = 500
/** On a slow machine, the picture of a terminal may take longer. */
const PATIENCE_MS = 10_000
/**
 * Runs until the terminal is killed; the rising number makes every line differ from the last.
 */
const PRINT = 'i=0; while :; do i=$((i+1)); echo "$i the quick brown fox jumps over the lazy dog"; done\r'

/** Phones have a thread of their own, as they are machines of their own in real life. */
const PHONE = `
  const { parentPort, workerData: { port, cookie, ids, sessionsPath, terminalPath } } = require('node:worker_threads')
  const WebSocket = require('ws')
  const headers = { cookie }
  const list = async () => {
    const begun = performance.now()
    const answer = await fetch('http://127.0.0.1:' + port + sessionsPath, { headers })
    const { sessions } = await answer.json()
    if (sessions?.length !== ${SESSIONS}) throw new Error('Not all sessions are listed')
    return performance.now() - begun
  }
  const follow = id => new Promise((resolve, reject) => {
    const socket = new WebSocket('ws://127.0.0.1:' + port + terminalPath + '?session=' + id, { headers })
    let heard = 0
    socket.on('message', () => heard++)
    socket.on('error', reject)
    const begun = performance.now()
    const end = () => {
      const isPatient = performance.now() - begun < ${PATIENCE_MS}
      if (heard < 2 && isPatient) return setTimeout(end, 50)
      socket.terminate()
      heard > 1 ? resolve() : reject(new Error('A terminal stands still'))
    }
    setTimeout(end, ${FOLLOWED_MS})
  })
  parentPort.on('message', async what => {
    const times = []
    if (what === 'list') for (let turn = 0; turn < 50; turn++) times.push(await list())
    else await Promise.all(ids.flatMap(id => [list(), follow(id)]))
    parentPort.postMessage(times)
  })`

/** What phones cost the terminals. */
export default async function phone(): Promise<Measurement[]> {
  const { log } = console
  console.log = () => {}
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const { host, mirror, server, port, cookie, ids } = await startPhone(folder)
  let phones: Worker | undefined
  try {
    const paths = { sessionsPath: PHONE_API.sessions, terminalPath: PHONE_API.terminal }
    // The worker is started from source text and can't see this module's variables. What is known
    // only at run time goes in here, while the constants are already written into the text.
    const workerData = { port, cookie, ids: ids.slice(0, PHONES), ...paths }
    phones = new Worker(PHONE, { eval: true, workerData })
    const ask = async (what: string): Promise<number[]> => {
      phones!.postMessage(what)
      // Answers don't say which order they belong to, so a second order must wait for the first
      // answer. If the worker fails, its 'error' event makes once reject instead of waiting for
      // ever.
      return (await once(phones!, 'message'))[0]
    }
    // This first round of 50 requests only warms up both sides; its times are dropped.
    await ask('list')
    const list = median(await ask('list'))
    for (const id of workerData.ids) {
      host.createTerminal(id, tmpdir(), 120, 40, '/bin/sh')
      host.writeInput(id, PRINT)
    }
    await wait(1000)
    // So many terminals that print without end take some 20 ms at a time by themselves.
    const [alone, followed]: [number[], number[]] = [[], []]
    // Quiet and followed runs alternate, so a machine that slows down affects both lists. The row
    // then shows the difference of their medians: 26 ms followed against 21 ms alone count as 5,
    // and a negative difference counts as 0.
    for (let run = 0; run < RUNS; run++) {
      alone.push(await longestPause(() => wait(FOLLOWED_MS)))
      followed.push(await longestPause(() => ask('follow')))
    }
    return [
      { name: `a phone lists ${SESSIONS} sessions`, value: list, unit: 'ms', atMost: 10 },
      {
        name: `what ${PHONES} phones that follow printing terminals add to the longest pause`,
        value: Math.max(0, median(followed) - median(alone)),
        unit: 'ms',
        atMost: 10,
      },
    ]
  } finally {
    // The phones go first, so none of them is still asking when the server stops. There may be no
    // worker yet if something failed before it was created.
    await phones?.terminate()
    await server.stop()
    await host.killAll()
    mirror.disposeAll()
    rmSync(folder, { recursive: true, force: true })
    // Comes last, so that whatever the steps above log stays silent too.
    console.log = log
  }
}

async function startPhone(folder: string) {
  const { store, host, mirror, hands, service, ids, agentOf } = startControlApi(folder, SESSIONS)
  mkdirSync(join(folder, 'platform'))
  writeFileSync(join(folder, 'platform', 'phone-document.js'), '')
  store.set('settings', { ...store.get('settings')!, phone: { port: 0 } })
  // Takes the place of the message channel: setupPhone registers its handlers here, and `ask`
  // calls them directly by name. A name that was never registered makes `ask` throw.
  const handlers = new Map<string, (caller: object, ...args: unknown[]) => unknown>()
  const nothing = { list: () => [], events: {} }
  // The cast at the end of this call switches off type checking for the whole object. If
  // setupPhone comes to need another service, that shows only when the benchmark runs.
  const phone = setupPhone({
    app: { paths: { home: folder, userData: folder, resources: folder }, system: 'linux' },
    desktop: { windows: { all: () => [] }, power: { idleSeconds: () => 0 } },
    store,
    messages: {
      handle: (name: string, handler: never) => void handlers.set(name, handler),
      listen() {},
      broadcast() {},
    },
    agents: { pending: { agentIn: () => undefined } },
    terminals: { host, mirror, eventLog: { record() {} } },
    status: { poller: { snapshot: () => ({ changes: [] }) }, agentIn: () => null, setPhoneOn() {} },
    usage: {},
    organisation: { relations: nothing, folders: nothing, recentSessions: nothing },
    hands,
    controlApi: { service },
    chats: { agentOf },
    feedback: { isOn: () => false },
    remote: { sessions: { state: () => null } },
  } as unknown as Parameters<typeof setupPhone>[0])
  const ask = (name: string, ...args: unknown[]) => handlers.get(name)!({}, ...args) as PhoneState
  // This handler answers with a promise, unlike the pairing one below, hence the second cast. The
  // real port is read from its answer, since the settings hold 0.
  const { port } = await (ask('setPhoneEnabled', true) as unknown as Promise<PhoneState>)
  const { code } = ask('startPhonePairing', 'drive').pairing!
  const address = `http://127.0.0.1:${port}${PHONE_API.pair}`
  const paired = await fetch(address, { method: 'POST', body: JSON.stringify({ code }) })
  // Keeps only the name and value: "a=b; Path=/" becomes "a=b", the form in which a Cookie header
  // sends it back.
  const cookie = paired.headers.getSetCookie()[0]!.split(';')[0]!
  return { host, mirror, server: phone.server, port, cookie, ids }
}
