/*
 * Runs PluginServer against real child processes, each from a script written to a fresh temporary
 * folder. The hooks and helpers share that folder, the current server and the list of unexpected
 * ends, so a test calls start() before it calls, logs or stops anything. Output and process ends
 * arrive in their own time, which is why many checks are repeated until they hold. The restart
 * budget is tested at the end without any process.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { PluginServer } from './plugin-server'
import { RestartBudget } from './restart-budget'

/** Answers every call with its id and what it was asked, or as it is told. */
const ECHO = `
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params } = JSON.parse(line)
  const answer = fields => console.log(JSON.stringify({ id, ...fields }))
  if (method === 'say') process.stdout.write(params.replace('LONG', 'x'.repeat(2 ** 21)))
  else if (method === 'fail') answer({ error: params })
  else if (method === 'exit') process.exit(params)
  else if (method === 'later') setTimeout(() => answer({ result: 'late' }), params)
  else if (method !== 'never') answer({ result: [id, method, params] })
})`

let folder: string
let exits: string[]
let server: PluginServer

beforeEach(() => {
  // The child reports its working folder with links resolved, so the expected path must be
  // resolved too. The space in the name shows that paths with spaces work.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'plugin ')))
  exits = []
})
afterEach(async () => {
  // Kills at once, before the folder that the server runs in is removed. Stopping a server that
  // has already ended does nothing.
  await server.stop(true)
  rmSync(folder, { recursive: true })
})

function start(code = ECHO, name = 'server.cjs', env: NodeJS.ProcessEnv = {}): PluginServer {
  const entry = join(folder, name)
  writeFileSync(entry, code)
  server = new PluginServer(entry, folder, { ...process.env, ...env }, why => exits.push(why))
  server.start()
  return server
}

const call = (method: string, params?: unknown, timeout = 10_000) => server.call(method, params, timeout)
const hasLogged = (line: unknown) => eventually(() => expect(server.log).toContainEqual(line))
const isAlive = (pid: number) => {
  try {
    // Signal 0 is not delivered; it only throws if there is no such process. Where there is no
    // /proc, the empty text doesn't match and the process counts as alive.
    process.kill(pid, 0)
    // One that nobody has asked for yet is dead all the same.
    return !/^State:\s+Z/m.test(existsSync('/proc') ? readFileSync(`/proc/${pid}/status`, 'utf8') : '')
  } catch {
    return false
  }
}
const hasEnded = (pid: number) => eventually(() => expect(isAlive(pid)).toBe(false))
/**
 * The line end has to be there, or a half-written file could pass for a shorter number. A missing
 * file or match throws, and that makes `eventually` try again.
 */
const pidIn = (file: string) =>
  eventually(() => Number(readFileSync(join(folder, file), 'utf8').match(/^\d+\n/)![0]))

test('an update of Node.js that removes the running one keeps no server from its start', async () => {
  // The path stands for a Node.js other than the one running, and the server must start and answer
  // all the same.
  vi.spyOn(process, 'execPath', 'get').mockReturnValue('/opt/node/20.19.0/bin/node')
  start()
  expect(await call('hello')).toEqual([1, 'hello', null])
  vi.restoreAllMocks()
})

test('calls are answered, whatever the order, and so are mistakes', async () => {
  start()
  const first = call('later', 50)
  // The second call is answered while the first still waits, so answers are matched by id and not
  // by order. The line break within the text is escaped in JSON and doesn't end the line.
  expect(await call('two', { a: 'ü\n' })).toEqual([2, 'two', { a: 'ü\n' }])
  expect(await first).toBe('late')
  expect(await call('three')).toEqual([3, 'three', null])
  await expect(call('fail', { message: 'no such city' })).rejects.toThrow(/^no such city$/)
  // False is an error like any other value; only null or a missing field means success. That's why
  // the next call, whose error is null, gives null.
  await expect(call('fail', false)).rejects.toThrow(/^false$/)
  expect(await call('fail')).toBeNull()
  // 50 ms are rounded to tenths of a second, which gives 0.1.
  await expect(call('never', null, 50)).rejects.toThrow('"never" did not answer in 0.1s')
})

test('what is no answer goes to the log, cut and up to a limit', async () => {
  start()
  // It has id 1 and keeps waiting, so the printed lines are tried as answers. They fail to match:
  // one has the id as a string, one an unknown id, and one is cut short.
  const never = call('never', null, 2000)
  const lines = ['Hello\r', '', '[1]', '{"id":"1","result":1}', '{"id":99}', '{"id":1', 'LONG', 'after']
  // This call gets no answer either, and its later failure would otherwise be an unhandled
  // rejection.
  call('say', lines.join('\n')).catch(() => {})
  await expect(never).rejects.toThrow('did not answer')
  expect(server.log.slice(0, 5)).toEqual(['Hello', '[1]', '{"id":"1","result":1}', '{"id":99}', '{"id":1'])
  // LONG is 2,097,152 characters, twice the longest line that is read, and only its first 500 are
  // kept.
  expect(server.log[5]).toBe('x'.repeat(500))
  // The first line break ends "after", which was still unfinished. More than 300 lines follow, so
  // the oldest fall out of the log.
  call('say', `\n${'line\n'.repeat(300)}last\n`).catch(() => {})
  await hasLogged('last')
  expect(server.log).toHaveLength(200)
})

test('an end by itself fails what waits and is told; a new start goes on with its log', async () => {
  start()
  const waiting = call('never')
  call('say', 'unfinished').catch(() => {})
  call('exit', 3).catch(() => {})
  await expect(waiting).rejects.toThrow("the plugin's server exited with code 3")
  expect([exits, server.running]).toEqual([['exited with code 3'], false])
  await expect(call('x')).rejects.toThrow("the plugin's server is not running")
  server.start()
  // Ids go on across a restart. Three calls had been sent, and the one refused in between used up
  // none, so this is the fourth.
  expect(await call('again')).toEqual([4, 'again', null])
  // "unfinished" never got a line end; it's handed over when the output ends, before the exit is
  // noted.
  expect(server.log).toEqual(['unfinished', '[app] exited with code 3'])
})

test('too many calls, and too large ones, are refused', async () => {
  // This server never reads its input, so calls pile up.
  start('setInterval(() => {}, 1000)')
  await expect(call('large', 'x'.repeat(1024 * 1024))).rejects.toThrow('1 MB')
  // A hundred may wait at once. The large call before was refused without taking a place.
  const waiting = Array.from({ length: 100 }, () => call('x').catch(error => error.message))
  await expect(call('x')).rejects.toThrow('too many calls')
  await server.stop(true)
  expect(new Set(await Promise.all(waiting))).toEqual(new Set(["the plugin's server was stopped"]))

  server.start()
  // Each line is a little over 1,000,000 characters. After one, the unread text is still below the
  // limit of 1,048,576; after two it's above, so the third is refused with only two calls waiting.
  const large = () => call('x', 'x'.repeat(1_000_000), 50).catch(error => error.message)
  const answers = await Promise.all([large(), large(), large()])
  expect(answers[2]).toContain('too many calls')
  expect(exits).toEqual([])
})

/**
 * Neither process ends on SIGTERM: the server only prints a line, and the shell ignores the
 * signal. "deaf" is written after the trap is set and "own" after the handler, so whoever has read
 * both can send the signal.
 */
const STUBBORN = `
const { spawn } = require('node:child_process')
const { writeFileSync } = require('node:fs')
process.on('SIGTERM', () => console.log('asked to end'))
const child = spawn('/bin/sh', ['-c', 'trap "" TERM; echo $$ >deaf; while :; do sleep 1; done'])
writeFileSync('child', child.pid + '\\n')
writeFileSync('own', process.pid + '\\n')`

test('a server that won’t end is killed, with all that it has started', async () => {
  start(STUBBORN)
  const pids = [await pidIn('deaf'), await pidIn('own')]
  const begun = performance.now()
  await server.stop()
  // The grace period is 2000 ms; the margin allows for timers that are not exact.
  expect(performance.now() - begun).toBeGreaterThan(1900)
  for (const pid of pids) await hasEnded(pid)
  // An end that was asked for isn't reported.
  expect(exits).toEqual([])
})

test('what a server has started ends with it', async () => {
  start(`${STUBBORN}\nprocess.exit()`)
  // Reads "child", which the server writes before it exits. The shell might be killed before it
  // gets to write "deaf".
  const child = await pidIn('child')
  await eventually(() => expect(exits).toEqual(['exited with code 0']))
  await hasEnded(child)
})

// Covers both module systems, in JavaScript and TypeScript. The enum needs code at run time, so
// removing the types isn't enough for it, and './lib' has to be found without its extension.
test.each([
  ['server.js', `import { basename } from 'node:path'`],
  ['server.mjs', `import { basename } from 'node:path'`],
  ['server.cjs', `const { basename } = require('node:path')`],
  ['server.ts', `import { basename } from './lib'\nenum Kind { One = 1 }`],
  ['server.mts', `import { basename } from './lib.ts'\nawait Promise.resolve()`],
  [
    'server.cts',
    `import path = require('node:path')\nconst basename: (path: string) => string = path.basename`,
  ],
])('%s runs in its folder', async (name, first) => {
  // Stays empty to the end, which shows that running TypeScript leaves nothing behind in the
  // plugin's folder.
  mkdirSync(join(folder, 'node_modules'))
  writeFileSync(join(folder, 'lib.ts'), `export const basename = (path: string) => path.split('/').at(-1)!`)
  const report = `console.log([basename(process.argv[1]), process.argv.length, process.cwd(), process.env.MINE].join())`
  start(`${first}\n${report}`, name, { MINE: 'yes' })
  await hasLogged(`${name},2,${folder},yes`)
  expect(readdirSync(join(folder, 'node_modules'))).toEqual([])
})

test('a fourth end within a minute is one too many', () => {
  const budget = new RestartBudget()
  expect([0, 10_000, 20_000].map(at => budget.allowRestart(at))).toEqual([true, true, true])
  // The end at 0 is a full minute old and no longer counts. At 69,999 the one at 10,000 is 59,999
  // ms old and still does, which makes four.
  expect(budget.allowRestart(60_000)).toBe(true)
  expect(budget.allowRestart(69_999)).toBe(false)
})
