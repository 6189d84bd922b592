/*
 * Keeps one /bin/sh running and writes it a line for each program, which the shell starts in the
 * background. The shell reports "begun" with the process number and "ended" with the status, and
 * the run's own number leads each report to its entry in runs. What programs print goes to files
 * in a temporary folder, so the shell's stdout carries nothing but these reports.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { shellWord } from '../login-shell/login-shell'

export interface RunResult {
  /** Null when it took too long. */
  status: number | null
  stdout: Buffer
  stderr: string
}

interface Run {
  /**
   * Stays 0 until the shell has reported "begun".
   */
  pid: number
  hasTimedOut: boolean
  timer: NodeJS.Timeout
  end(status: number): void
}

/** What "ulimit" counts files in. */
const BLOCK_BYTES = 512

/**
 * Runs programs again and again without holding up the terminals: to start one takes a large process many milliseconds, so a
 * small shell does it, and keeps the output in files.
 */
export class ProgramRunner {
  private shell: ChildProcess | undefined
  private folder = ''
  private readonly runs = new Map<number, Run>()
  private count = 0

  run(
    program: string,
    args: readonly string[],
    { timeoutMs, maxOutputBytes }: { timeoutMs: number; maxOutputBytes: number },
  ): Promise<RunResult> {
    const shell = this.start()
    const id = ++this.count
    const output = join(this.folder, `${id}.out`)
    const errors = join(this.folder, `${id}.err`)
    const command = [program, ...args].map(shellWord).join(' ')
    return new Promise((resolve, reject) => {
      const run: Run = {
        pid: 0,
        hasTimedOut: false,
        timer: setTimeout(() => {
          // The kill doesn't settle the promise. The shell still reports "ended", and this mark
          // then turns the status into null.
          run.hasTimedOut = true
          if (run.pid > 0) process.kill(run.pid, 'SIGKILL')
        }, timeoutMs),
        end: status => {
          clearTimeout(run.timer)
          // Once removed, the run can't be ended a second time by a later report or by the shell's
          // close.
          this.runs.delete(id)
          Promise.all([readFile(output), readFile(errors, 'utf8')])
            .then(([stdout, stderr]) => resolve({ status: run.hasTimedOut ? null : status, stdout, stderr }))
            .catch(reject)
            .finally(() => Promise.all([output, errors].map(file => rm(file, { force: true }))))
        },
      }
      this.runs.set(id, run)
      // The limit is rounded up to whole blocks: 1000 bytes become 2 blocks, or 1024 bytes, for
      // each file. Input comes from /dev/null, as a program could otherwise swallow the shell's
      // next lines. The outer "&" lets the shell read on while this program runs.
      shell.stdin!.write(
        `( ulimit -f ${Math.ceil(maxOutputBytes / BLOCK_BYTES)}; ` +
          `${command} </dev/null >${shellWord(output)} 2>${shellWord(errors)} & ` +
          `echo "begun ${id} $!"; wait $!; echo "ended ${id} $?" ) &\n`,
      )
    })
  }

  stop(): void {
    this.shell?.stdin?.end()
    this.shell = undefined
    if (this.folder) rmSync(this.folder, { recursive: true, force: true })
  }

  private start(): ChildProcess {
    if (this.shell) return this.shell
    this.folder = mkdtempSync(join(tmpdir(), 'orvane-runs-'))
    const shell = spawn('/bin/sh', [], { stdio: ['pipe', 'pipe', 'ignore'] })
    this.shell = shell
    // Writing to a shell that has just exited raises an error here, which without a listener would
    // be thrown as uncaught.
    shell.stdin.on('error', () => {})
    createInterface({ input: shell.stdout }).on('line', line => {
      const [word, id, number] = line.split(' ')
      const run = this.runs.get(Number(id))
      if (word === 'begun' && run) run.pid = Number(number)
      else run?.end(Number(number))
    })
    // Whoever waits for a program hears that it failed; the next one gets a new shell.
    shell.once('close', () => {
      // After stop the field is already empty or holds a newer shell, which must stay.
      if (this.shell === shell) this.shell = undefined
      // Each end removes its entry from the map during the loop, which a Map allows.
      for (const run of this.runs.values()) run.end(-1)
    })
    return shell
  }
}
