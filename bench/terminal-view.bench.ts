/*
 * Compares terminals in the application with barer ways of doing the same work, each result a
 * ratio. Output through a shell is set against direct writes to the emulator, the echo of a key
 * against a page with only an emulator and against its own value during a flood, and long printing
 * programs against tmux and script. The order matters: the first terminal's size is read before
 * the plain one is made to match it, and the flood is ended before the printing starts. The two
 * sides of an output comparison take turns and keep their best time.
 */
import { spawn as spawnProcess, spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { spawn } from 'node-pty'
import type { Page } from 'puppeteer-core'
import { TestApplication } from '../e2e/application'
import type { TerminalSize } from '../src/shared/terminal'
import type { Measurement } from './measurement'
import { openPlainTerminal } from './plain-terminal'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: {
  state(id: string): { cols: number; rows: number } | null
  text(id: string, maxLines: number): string
  write(id: string, text: string): Promise<void>
}

const ROUNDS = 10
const KEYS = 40
const OUTPUT_LINES = 200_000
const SESSIONS = ['one', 'two', 'three', 'four']

/** What a person gets of a terminal in the window, against the same without Orvane around it. */
export default async function terminalView(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const app = await TestApplication.start({ userData: storeWithSessions(), env: { ORVANE_TERM_DEBUG: '1' } })
  let plain: Awaited<ReturnType<typeof openPlainTerminal>> | undefined
  try {
    const page = await app.page()
    const id = SESSIONS[0]!
    await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
    await page.waitForSelector('textarea:focus')
    await wait(1000)
    const { cols, rows } = (await page.evaluate(id => __termDebug.state(id), id))!
    const output = join(folder, 'output')
    writeFileSync(output, logLines(OUTPUT_LINES))
    const throughShell = () => page.evaluate(timeOutput, id, `cat ${output}`)
    const direct = () => page.evaluate(timeDirectWrites, id, readFileSync(output, 'utf8'))
    const [shellTime, directTime] = await bestInTurns(throughShell, direct)

    plain = await openPlainTerminal(cols, rows)
    // timeKey stops at the first q it finds in the text, so what earlier output left there has to
    // go first.
    await page.evaluate(id => api.writeTerminal(id, 'clear\n'), id)
    await wait(500)
    const echo = await median(() => timeKey(page, id))
    const plainEcho = await median(() => timeKey(plain!.page))
    // The flood runs in a terminal of its own, while the key is still typed into the first one and
    // shows what the other's output costs it.
    const floodId = 'flood'
    await page.evaluate(async id => {
      const { attachToken } = await api.createTerminal(id, '/', 80, 24)
      api.terminalAttached(id, attachToken)
      api.writeTerminal(id, 'yes\n')
    }, floodId)
    await wait(500)
    const floodedEcho = await median(() => timeKey(page, id))
    await page.evaluate(id => api.killTerminal(id), floodId)

    // The first ratio has the direct time on top, so more is better, and 1 means that the way
    // through the shell costs nothing: 2 s direct against 2.5 s is 0.8, the limit. The others have
    // the application's time on top, and less is better.
    return [
      {
        name: 'output of a program, against writing to the emulator',
        value: directTime / shellTime,
        atLeast: 0.8,
      },
      { name: 'echo of a key, against a page with only the emulator', value: echo / plainEcho, atMost: 1.5 },
      { name: 'echo of a key during a flood elsewhere, against idle', value: floodedEcho / echo, atMost: 2 },
      ...(await printing(
        (id, command) => page.evaluate((...line) => api.writeTerminal(...line), id, `${command}\n`),
        folder,
        { cols, rows },
      )),
    ]
  } finally {
    await plain?.close()
    await app.dispose()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** How long programs take that print a million lines each. They wait for whoever reads them. */
async function printing(
  type: (id: string, command: string) => Promise<void>,
  folder: string,
  size: TerminalSize,
): Promise<Measurement[]> {
  const resultOf = (id: string) => join(folder, id)
  // TIMEFORMAT=%R leaves only the elapsed seconds, such as 1.234, and they go to the file because
  // bash reports the time on standard error. The million numbers still go to the terminal.
  const commandOf = (id: string) => `bash -c 'TIMEFORMAT=%R; time seq 1 1000000' 2> ${resultOf(id)}`
  /** The time of the slowest. */
  const measure = async (ids: string[], start: (id: string, command: string) => unknown) => {
    for (const id of ids) void start(id, commandOf(id))
    const times: number[] = []
    for (const id of ids) times.push(await secondsIn(resultOf(id)))
    await wait(500)
    return Math.max(...times)
  }
  // A socket name of its own and an empty configuration keep this tmux apart from one that the
  // person runs with their own settings.
  const inTmux = (_: string, command: string) =>
    spawn('tmux', ['-L', `bench-${process.pid}`, '-f', '/dev/null', 'new-session', command], {
      ...size,
      name: 'xterm-256color',
    })
  const inScript = (_: string, command: string) =>
    spawnProcess(
      'script',
      process.platform === 'darwin'
        ? ['-q', '/dev/null', 'sh', '-c', command]
        : ['-q', '-c', command, '/dev/null'],
      { stdio: 'ignore' },
    )

  const rows: Measurement[] = []
  const first = SESSIONS.slice(0, 1)
  // Where tmux can't be started, spawnSync gives an error and this row is left out.
  if (!spawnSync('tmux', ['-V']).error) {
    const [ours, tmux] = await bestInTurns(
      () => measure(first, type),
      () => measure(first, inTmux),
    )
    rows.push({ name: 'seq 1 1000000, against tmux', value: ours / tmux, atMost: 1.05 })
  }
  const [ours, script] = await bestInTurns(
    () => measure(SESSIONS, type),
    () => measure(SESSIONS, inScript),
  )
  rows.push({
    name: 'the same in four terminals at once, against a program that only reads them',
    value: ours / script,
    atMost: 1.5,
  })
  return rows
}

/** What `time` writes at the end. */
async function secondsIn(file: string): Promise<number> {
  let time: RegExpExecArray | null = null
  while (!time) {
    await wait(20)
    // The shell makes the file when the command starts, and it stays empty until the time is
    // reported. Only a whole line with a decimal number ends the wait.
    time = existsSync(file) ? /^\d+\.\d+$/m.exec(readFileSync(file, 'utf8')) : null
  }
  // The next round uses the same name, and would read this result at once if the file stayed.
  rmSync(file)
  return Number(time[0])
}

function storeWithSessions(): string {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const sessions = SESSIONS.map(id => ({ id, name: id, cwd: tmpdir(), type: 'regular' }))
  const workspaces = [{ id: 'workspace', name: 'Four', path: tmpdir(), createdAt: 1, sessions }]
  const settings = { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces, settings }))
  return userData
}

/** The best of several rounds each: whatever else the machine does only ever adds. */
async function bestInTurns(
  one: () => Promise<number>,
  other: () => Promise<number>,
): Promise<[number, number]> {
  const times: [number, number] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY]
  for (let round = 0; round < ROUNDS; round++) {
    times[0] = Math.min(times[0], await one())
    times[1] = Math.min(times[1], await other())
  }
  return times
}

async function median(measure: () => Promise<number>): Promise<number> {
  const times: number[] = []
  for (let key = 0; key < KEYS; key++) times.push(await measure())
  // With 40 values this is index 20, the upper one of the two in the middle.
  return times.sort((a, b) => a - b)[KEYS / 2]!
}

/** From a key to the frame that shows it. */
function timeKey(page: Page, id = ''): Promise<number> {
  return page.evaluate(async id => {
    const input = document.querySelector('[data-visible="true"] .xterm textarea, body > .xterm textarea')!
    const press = (key: string, keyCode: number) =>
      input.dispatchEvent(new KeyboardEvent('keydown', { key, keyCode, bubbles: true, cancelable: true }))
    const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve))
    const begin = performance.now()
    press('q', 81)
    while (!__termDebug.text(id, 100).includes('q')) await nextFrame()
    const time = performance.now() - begin
    // Takes the q away again, or the next measurement would find it at once.
    press('Backspace', 8)
    // Not in step with the frames.
    await new Promise(resolve => setTimeout(resolve, 30 + Math.random() * 16))
    return time
  }, id)
}

/** Runs in Orvane's page. */
async function timeOutput(id: string, command: string): Promise<number> {
  const begin = performance.now()
  const mark = Math.floor(begin)
  // The shell also shows the command as typed, but there the format text stands before the number,
  // so the search matches only what printf prints, such as after 5123.
  api.writeTerminal(id, `${command}; printf 'after %s\\n' ${mark}\n`)
  while (!__termDebug.text(id, 100).includes(`after ${mark}`))
    await new Promise(resolve => setTimeout(resolve, 8))
  return performance.now() - begin
}

/** Runs in Orvane's page: the same output, handed to the same emulator. */
async function timeDirectWrites(id: string, text: string): Promise<number> {
  // A terminal device turns a line feed into a carriage return and a line feed. Nothing does so on
  // this direct way, so the text gets them beforehand, outside the measured time.
  const output = text.replaceAll('\n', '\r\n')
  const begin = performance.now()
  let parsed = Promise.resolve()
  // Chunks of 65,536 characters are handed over without waiting. Only the promise of the last is
  // awaited, which relies on the emulator taking them in order.
  for (let start = 0; start < output.length; start += 65536)
    parsed = __termDebug.write(id, output.slice(start, start + 65536))
  await parsed
  return performance.now() - begin
}

function logLines(count: number): string {
  // Index 61 gives the time 12:00:01, colour 35 and 61 ms.
  const line = (index: number) =>
    `\x1b[2m12:00:${String(index % 60).padStart(2, '0')}\x1b[0m \x1b[3${index % 8}mserver\x1b[0m GET /api/items/${index} 200 in ${index % 97} ms`
  return `${Array.from({ length: count }, (_, index) => line(index)).join('\n')}\n`
}
