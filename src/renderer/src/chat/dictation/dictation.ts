import { createStore } from 'zustand/vanilla'
import type { DictationControls, DictationEvent } from '../../../../shared/dictation'
import { errorWords } from '../../../../shared/text/error-words'
import { type DictationAnchor, dictationAnchor, placeDictation } from './placing'

/** "starting": the microphone isn't open yet. "finishing": the last words aren't in yet. */
export type DictationPhase = 'idle' | 'starting' | 'listening' | 'finishing'

/** The message box that dictation writes into. */
interface DictationBox {
  sessionId: string
  agent(): 'claude' | 'codex'
  read(): { text: string; selectionStart: number; selectionEnd: number }
  write(text: string, caret: number): void
  showError(message: string): void
}

interface Run {
  /** Null until the service has answered. */
  id: number | null
  anchor: DictationAnchor
  /** What the box held when it began, with a selection that the words replace. */
  textBefore: string
}

/** Runs whose words stand in a session's draft, until it is known what became of them. */
const awaitingSend = new Map<string, number[]>()

/** Speech becomes text in the message box. The person sends it. */
export class Dictation {
  readonly state = createStore<{ available: boolean; phase: DictationPhase }>(() => ({
    available: false,
    phase: 'idle',
  }))
  private controls: DictationControls | undefined
  private run: Run | null = null

  constructor(private readonly box: DictationBox) {}

  get isActive(): boolean {
    return this.state.getState().phase !== 'idle'
  }

  /** Answers the function that ends the connection, and a run with it. */
  connect(controls: DictationControls | undefined): () => void {
    this.controls = controls
    if (!controls) return () => {}
    const stopListening = controls.onEvent(event => this.hear(event))
    controls.status().then(
      ({ available }) => this.controls === controls && this.state.setState({ available }),
      () => {},
    )
    return () => {
      this.leave()
      stopListening()
      this.state.setState({ available: false })
    }
  }

  toggle(): void {
    const { phase } = this.state.getState()
    if (phase === 'idle') void this.start()
    else if (phase === 'listening') this.stop()
  }

  private async start(): Promise<void> {
    const { controls } = this
    if (!controls || !this.state.getState().available || this.run) return
    const { text, selectionStart, selectionEnd } = this.box.read()
    const anchor = dictationAnchor(text, selectionStart, selectionEnd)
    const run: Run = { id: null, anchor, textBefore: text }
    this.run = run
    this.state.setState({ phase: 'starting' })
    const result = await controls.start({ agent: this.box.agent() }).catch((error: unknown) => ({
      status: 'rejected' as const,
      message: errorWords(error),
    }))
    if (this.run !== run) {
      // The microphone must not stay open.
      if (result.status === 'started') controls.cancel(result.id, 'discarded')
    } else if (result.status === 'started') {
      run.id = result.id
    } else {
      this.end()
      this.box.showError(result.message)
    }
  }

  private hear(event: DictationEvent): void {
    const { run } = this
    if (!run || event.id !== run.id) return
    if (event.type === 'listening') {
      if (this.state.getState().phase === 'starting') this.state.setState({ phase: 'listening' })
    } else if (event.type === 'partial' || event.type === 'final') {
      const { text, caret } = placeDictation(run.anchor, event.text)
      this.box.write(text, caret)
      if (event.type === 'final' && event.text.trim()) {
        awaitingSend.set(this.box.sessionId, [...this.awaiting, event.id])
      }
    } else if (event.type === 'error') this.box.showError(event.message)
    else this.end()
  }

  /** The words stay, and the last of them still arrive. */
  stop(): void {
    if (this.run?.id == null || this.state.getState().phase === 'finishing') return
    this.state.setState({ phase: 'finishing' })
    this.controls?.stop(this.run.id)
  }

  /** The box gets back what it held before. */
  cancel(): void {
    const { run } = this
    if (!run) return
    this.end('cancelled')
    this.box.write(run.textBefore, run.anchor.before.length)
  }

  /** Ends a run for something else that comes into the box or takes its place; the words so far stay. */
  leave(): void {
    this.end('discarded')
  }

  private end(reason?: 'cancelled' | 'discarded'): void {
    const id = this.run?.id
    this.run = null
    this.state.setState({ phase: 'idle' })
    if (reason && id != null) this.controls?.cancel(id, reason)
  }

  private get awaiting(): number[] {
    return awaitingSend.get(this.box.sessionId) ?? []
  }

  /** The runs whose words are about to be sent. */
  takeForSend(): number[] {
    const runs = this.awaiting
    awaitingSend.delete(this.box.sessionId)
    return runs
  }

  sent(runs: readonly number[], text: string): void {
    for (const id of runs) this.controls?.report?.(id, { type: 'sent', text })
  }

  /** The words are in the draft, still or again. */
  restore(runs: readonly number[]): void {
    awaitingSend.set(this.box.sessionId, [...runs, ...this.awaiting])
  }

  boxEmptied(): void {
    for (const id of this.takeForSend()) this.controls?.report?.(id, { type: 'edited-away' })
  }
}
