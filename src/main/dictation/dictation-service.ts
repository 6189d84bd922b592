import { type ChildProcessWithoutNullStreams, execFile, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'
import type {
  DictationCancelReason,
  DictationContext,
  DictationErrorCode,
  DictationEvent,
  DictationOutcome,
  DictationPermission,
  DictationStartResult,
  DictationStatus,
} from '../../shared/dictation'
import {
  addDictationResult,
  type DictationTranscript,
  dictationTranscriptText,
  emptyDictationTranscript,
} from './transcript'

const STATUS_TIMEOUT_MS = 5000
const STATUS_CACHE_MS = 3000
/** The helper stops listening by itself after five minutes. */
const DICTATION_MAX_SECONDS = 300
const KILL_GRACE_MS = 10_000
/** A cancelled helper gets this long to end by itself. */
const CANCEL_GRACE_MS = 1000

/** Writes down what became of each run, if the person wants that. */
export interface DictationRecorder {
  begin(runId: number, owner: number, context: DictationContext): { audioPath: string | null }
  heard(runId: number, event: DictationEvent, locale?: string): void
  ended(runId: number, cancelReason?: DictationCancelReason): void
  report(runId: number, owner: number, outcome: DictationOutcome): void
  ownerGone(owner: number): void
  flush(): void
}

interface DictationOptions {
  isMac: boolean
  /** The speech helper, if it is there. */
  findHelper(): string | null
  recorder: DictationRecorder
  /** To the page that dictates. */
  send(owner: number, event: DictationEvent): void
}

interface Run {
  id: number
  /** The page that dictates. */
  owner: number
  helper: ChildProcessWithoutNullStreams
  transcript: DictationTranscript
  /** Its last words or an error were heard; nothing after that counts. */
  isSettled: boolean
  cancelReason: DictationCancelReason | null
  killTimer: NodeJS.Timeout
  gone: Promise<void>
}

/** Speech becomes text by way of a helper program. One page at a time dictates, in the whole application. */
export class DictationService {
  private lastId = 0
  private run: Run | null = null
  /** A start that waits for the helper of a cancelled run to end. */
  private waiting: { owner: number } | null = null
  private lastStatus: { answer: Promise<DictationStatus>; until: number } | null = null

  constructor(private readonly options: DictationOptions) {}

  async status(): Promise<DictationStatus> {
    if (!this.options.isMac) return unavailable('not_mac')
    const helper = this.options.findHelper()
    if (!helper) return unavailable('no_helper')
    if (!this.lastStatus || Date.now() >= this.lastStatus.until) {
      const status = { answer: askStatus(helper), until: Number.POSITIVE_INFINITY }
      void status.answer.then(() => {
        status.until = Date.now() + STATUS_CACHE_MS
      })
      this.lastStatus = status
    }
    return this.lastStatus.answer
  }

  async start(owner: number, context: DictationContext): Promise<DictationStartResult> {
    const helper = this.options.isMac ? this.options.findHelper() : null
    if (!helper) return rejected('unsupported', 'Dictation is not available in this build.')
    if (this.waiting || (this.run && !this.run.cancelReason)) {
      return rejected('busy', 'Dictation is already listening in another chat.')
    }
    if (this.run) {
      const own = { owner }
      this.waiting = own
      await this.run.gone
      if (this.waiting !== own) return rejected('helper_failed', 'Dictation was cancelled.')
      this.waiting = null
    }
    return this.listen(helper, owner, context)
  }

  private listen(helper: string, owner: number, context: DictationContext): DictationStartResult {
    const id = ++this.lastId
    this.lastStatus = null
    const { recorder } = this.options
    const { audioPath } = recorder.begin(id, owner, context)
    const debug = process.env['ORVANE_DICTATION_DEBUG'] === '1' ? ['--debug'] : []
    const audio = audioPath ? ['--audio-out', audioPath] : []
    try {
      const child = spawn(helper, ['listen', ...debug, ...audio], { stdio: 'pipe' })
      this.run = this.follow(id, owner, child)
      return { status: 'started', id }
    } catch (error) {
      recorder.ended(id, 'discarded')
      return rejected('helper_failed', error instanceof Error ? error.message : String(error))
    }
  }

  private follow(id: number, owner: number, helper: ChildProcessWithoutNullStreams): Run {
    const kill = () => helper.kill('SIGKILL')
    const run: Run = {
      id,
      owner,
      helper,
      transcript: emptyDictationTranscript,
      isSettled: false,
      cancelReason: null,
      killTimer: setTimeout(kill, DICTATION_MAX_SECONDS * 1000 + KILL_GRACE_MS),
      // A helper that could not be started closes without an exit.
      gone: new Promise(resolve => {
        helper.once('close', (code, signal) => {
          this.finish(run, code, signal)
          resolve()
        })
      }),
    }
    helper.once('error', error => console.error('[dictation] helper did not start:', error))
    // It may end while it is told to stop.
    helper.stdin.on('error', () => {})
    createInterface({ input: helper.stdout }).on('line', line => this.hear(run, line))
    createInterface({ input: helper.stderr }).on('line', line => {
      if (line.trim()) console.error('[dictation] helper:', line.trim())
    })
    return run
  }

  private hear(run: Run, line: string): void {
    const said = parseLine(line)
    if (!said || run.isSettled) return
    const { locale, ...rest } = said
    const event: DictationEvent = { id: run.id, ...rest }
    if (event.type === 'partial' || event.type === 'final') {
      run.transcript = addDictationResult(run.transcript, event.text)
      event.text = dictationTranscriptText(run.transcript)
    }
    run.isSettled = event.type === 'final' || event.type === 'error'
    this.options.recorder.heard(run.id, event, locale)
    this.deliver(run, event)
  }

  private deliver(run: Run, event: DictationEvent): void {
    if (!run.cancelReason) this.options.send(run.owner, event)
  }

  private finish(run: Run, code: number | null, signal: NodeJS.Signals | null): void {
    clearTimeout(run.killTimer)
    this.run = null
    if (!run.isSettled && !run.cancelReason) {
      const event: DictationEvent = { id: run.id, type: 'error', ...unexpectedEnd(code, signal) }
      this.options.recorder.heard(run.id, event)
      this.deliver(run, event)
    }
    this.options.recorder.ended(run.id, run.cancelReason ?? undefined)
    this.deliver(run, { id: run.id, type: 'ended' })
  }

  /** The last words still arrive. */
  stop(owner: number, id: number): void {
    if (this.run?.owner !== owner || this.run.id !== id) return
    const { stdin } = this.run.helper
    if (stdin.writable) stdin.end('stop\n')
  }

  /** Without an id, whatever the page dictates. */
  cancel(owner: number, id: number | undefined, reason: DictationCancelReason): void {
    const { run } = this
    if (run?.owner !== owner || (id !== undefined && run.id !== id) || run.cancelReason) return
    run.cancelReason = reason
    run.helper.kill('SIGTERM')
    clearTimeout(run.killTimer)
    run.killTimer = setTimeout(() => run.helper.kill('SIGKILL'), CANCEL_GRACE_MS)
  }

  report(owner: number, id: number, outcome: DictationOutcome): void {
    this.options.recorder.report(id, owner, outcome)
  }

  /** Its page closed or reloads. */
  ownerGone(owner: number): void {
    if (this.waiting?.owner === owner) this.waiting = null
    this.cancel(owner, undefined, 'discarded')
    this.options.recorder.ownerGone(owner)
  }

  /** The microphone doesn't stay open behind an application that has ended. */
  async end(): Promise<void> {
    this.waiting = null
    if (this.run) {
      this.cancel(this.run.owner, undefined, 'discarded')
      await this.run.gone
    }
    this.options.recorder.flush()
  }
}

const rejected = (
  code: Extract<DictationStartResult, { status: 'rejected' }>['code'],
  message: string,
): DictationStartResult => ({ status: 'rejected', code, message })

const unavailable = (reason: DictationStatus['reason']): DictationStatus => ({
  available: false,
  reason,
  locale: '',
  speech: 'unknown',
  mic: 'unknown',
})

async function askStatus(helper: string): Promise<DictationStatus> {
  try {
    const { stdout } = await promisify(execFile)(helper, ['status'], {
      timeout: STATUS_TIMEOUT_MS,
      killSignal: 'SIGKILL',
    })
    const { supported, onDevice, locale, speech, mic } = JSON.parse(stdout.trim().split('\n').at(-1)!)
    const available = supported === true && onDevice === true
    return {
      available,
      reason: available ? null : 'unsupported',
      locale: typeof locale === 'string' ? locale : '',
      speech: permissionOf(speech),
      mic: permissionOf(mic),
    }
  } catch (error) {
    console.error('[dictation] status failed:', error)
    return unavailable('helper_failed')
  }
}

const PERMISSION_STATES: readonly DictationPermission[] = [
  'authorized',
  'denied',
  'restricted',
  'notDetermined',
]
const permissionOf = (word: unknown) => PERMISSION_STATES.find(state => state === word) ?? 'unknown'

const HELPER_ERRORS: readonly DictationErrorCode[] = [
  'speech_denied',
  'mic_denied',
  'no_microphone',
  'audio_failed',
  'recognition_failed',
  'unsupported',
]

type Said =
  | { type: 'listening'; locale?: string }
  | { type: 'partial' | 'final'; text: string; locale?: undefined }
  | { type: 'error'; code: DictationErrorCode; message: string; locale?: undefined }

/** One line of the helper; null for anything that it should not say. */
function parseLine(line: string): Said | null {
  let said: Record<string, unknown>
  try {
    said = Object(JSON.parse(line))
  } catch {
    return null
  }
  const { type, text, code, message, locale } = said
  if (type === 'listening') return { type, ...(typeof locale === 'string' && { locale }) }
  if (type === 'partial' || type === 'final') return { type, text: typeof text === 'string' ? text : '' }
  if (type !== 'error') return null
  return {
    type,
    code: HELPER_ERRORS.find(known => known === code) ?? 'helper_failed',
    message: typeof message === 'string' && message ? message : 'Dictation failed.',
  }
}

/** How a program ends that the system stops because it may not ask for speech recognition. */
const ABORTED_EXIT_CODE = 134

function unexpectedEnd(code: number | null, signal: NodeJS.Signals | null) {
  if (signal === 'SIGABRT' || code === ABORTED_EXIT_CODE) {
    return {
      code: 'permission_setup' as const,
      message:
        'macOS stopped dictation: this build of Orvane cannot ask for Speech Recognition. Use an installed release.',
    }
  }
  return {
    code: 'helper_failed' as const,
    message: `Dictation stopped unexpectedly (${signal ?? `exit ${code}`}).`,
  }
}
