/*
 * Runs real shell programs through both ways of starting them: directly from the test's process,
 * and through a separate starter process. The same tests run first without a starter and then with
 * one, which is built into a temporary folder. That starter stays in place afterwards, and the
 * last test needs it: it kills it and watches what becomes of its programs.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { eventually } from '../../../test/eventually'
import { isAlive } from '../agent-programs/processes/process-table'
import { runWithLimits } from './limited-run'
import { startProgram, startProgramsAside } from './start-program'

/**
 * The real path, since `pwd` is compared with it and the temporary folder may lie behind a
 * symbolic link.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'programs-')))
afterAll(() => rmSync(folder, { recursive: true }))

const sh = (script: string) => ({ program: '/bin/sh', args: ['-c', script] })
const parentOf = async (script: string) => {
  const { stdout } = await runWithLimits(sh(script), {})
  return Number(Buffer.concat(stdout))
}

describe.each(['here', 'aside'])('started %s', way => {
  if (way === 'aside') {
    beforeAll(async () => {
      const entry = fileURLToPath(new URL('starter.ts', import.meta.url))
      // The starter is forked with plain Node.js and no loader, so it has to be JavaScript by
      // then.
      await build({ configFile: false, logLevel: 'silent', build: { ssr: entry, outDir: folder } })
      await startProgramsAside(join(folder, 'starter.js'))
    })
  }

  test('a program gets what it is given, and all that it says is heard before its end', async () => {
    // A shell's $PPID is the process that started it, which tells the two ways apart.
    expect((await parentOf('echo $PPID')) === process.pid).toBe(way === 'here')
    const call = { ...sh('pwd; echo "$WORD"; cat; echo no >&2; exit 3'), cwd: folder, input: 'in' }
    const run = await runWithLimits({ ...call, env: { WORD: 'é' } }, {})
    expect(`${Buffer.concat(run.stdout)}|${Buffer.concat(run.stderr)}`).toBe(`${folder}\né\nin|no\n`)
    expect(run).toMatchObject({ status: 3, stoppedBy: null })
    await expect(startProgram({ program: 'no-such-program', args: [] })).rejects.toMatchObject({
      code: 'ENOENT',
    })
  })

  test('whoever listens slowly misses nothing, even long after the program’s end', async () => {
    let bytes = 0
    let isBusy = false
    const program = await startProgram(sh('head -c 300000 /dev/zero'), {
      async stdout(piece) {
        expect(isBusy).toBe(false)
        isBusy = true
        // The pauses let the reading go on after the program has ended, when its output is closed
        // once nothing more is waiting.
        await sleep(100)
        isBusy = false
        bytes += piece.length
      },
    })
    expect(await program.ended).toEqual({ status: 0, signal: null })
    expect(bytes).toBe(300_000)
  })

  test('a program ends without those that it left behind, and a limit ends those too', async () => {
    const left = await runWithLimits(sh('sleep 60 & echo $!'), {})
    // This throws if the sleep is gone, so it also proves that the run ended while the sleep still
    // held its output open.
    process.kill(Number(Buffer.concat(left.stdout)))
    // `wait` keeps the shell running into the limit; being detached, its whole group is killed.
    const call = { ...sh('sleep 60 & echo $!; wait'), isDetached: true }
    const { stdout, ...end } = await runWithLimits(call, { timeoutMs: 1000 })
    expect(end).toMatchObject({ status: null, stoppedBy: 'time' })
    await eventually(() => expect(isAlive(Number(Buffer.concat(stdout)))).toBe(false))
  })

  test('a tied program hears more and more, and takes with it what it has started', async () => {
    const { program, lines, line } = await startTied('while read word; do echo "got $word"; done')
    await program.write('one\n')
    await line('got one')
    await program.write('two\n')
    await line('got two')
    program.kill('SIGTERM')
    expect(await program.ended).toEqual({ status: null, signal: 'SIGTERM' })
    // It ignores SIGTERM, so only the SIGKILL that follows the shell's exit can have ended it.
    await eventually(() => expect(isAlive(Number(lines()[0]))).toBe(false))
  })
})

/** Prints the number of a process that it leaves behind first. */
async function startTied(script: string) {
  const pieces: Buffer[] = []
  const lines = () => Buffer.concat(pieces).toString().split('\n')
  // An ignored signal stays ignored in what a shell runs, so `sleep` ignores SIGTERM too.
  const call = { ...sh(`(trap '' TERM; sleep 60) & echo $!; ${script}`), isTied: true }
  const program = await startProgram(call, { stdout: piece => pieces.push(piece) })
  const line = (text: string) => eventually(() => expect(lines()).toContain(text))
  return { program, lines, line }
}

test('when what starts them is gone, those that run fail, and the next ones start here until another takes its place', async () => {
  const tied = await startTied('echo ready; sleep 60')
  await tied.line('ready')
  const program = await startProgram(sh('sleep 10'))
  const ended = program.ended.catch((error: Error) => error)
  process.kill(await parentOf('echo $PPID'), 'SIGKILL')
  expect(await ended).toBeInstanceOf(Error)
  // Has to be asked within the second's pause before a new starter is forked.
  expect(await parentOf('echo $PPID')).toBe(process.pid)
  // The starter's death broke the pipe that the waiting shell reads, which then killed the group.
  for (const pid of [tied.program.pid, Number(tied.lines()[0])])
    await eventually(() => expect(isAlive(pid)).toBe(false))
  await eventually(async () => expect(await parentOf('echo $PPID')).not.toBe(process.pid))
})
