export interface DictationStatus {
  available: boolean
  /** Why it isn't available, else null. */
  reason: 'not_mac' | 'no_helper' | 'helper_failed' | 'unsupported' | null
  /** Empty when unknown. */
  locale: string
  speech: DictationPermission
  mic: DictationPermission
}

export type DictationPermission = 'authorized' | 'denied' | 'restricted' | 'notDetermined' | 'unknown'

/** To whom the person speaks. */
export interface DictationContext {
  agent?: 'claude' | 'codex'
}

export type DictationStartResult =
  | { status: 'started'; id: number }
  | { status: 'rejected'; code: 'unsupported' | 'busy' | 'helper_failed'; message: string }

/** `text` is always all that was said in the run so far. "ended" comes last. */
export type DictationEvent = { id: number } & (
  | { type: 'listening' }
  | { type: 'partial'; text: string }
  | { type: 'final'; text: string }
  | { type: 'error'; code: DictationErrorCode; message: string }
  | { type: 'ended' }
)

export type DictationErrorCode =
  | 'speech_denied'
  | 'mic_denied'
  | 'no_microphone'
  | 'audio_failed'
  | 'recognition_failed'
  | 'unsupported'
  | 'permission_setup'
  | 'helper_failed'

/** What became of the words; "edited-away": the message box was emptied without sending. */
export type DictationOutcome = { type: 'sent'; text: string } | { type: 'edited-away' }

/** "discarded": the message box went away. Nothing more is heard of a cancelled run. */
export type DictationCancelReason = 'cancelled' | 'discarded'

/** How a message box dictates. */
export interface DictationControls {
  status(): Promise<DictationStatus>
  start(context: DictationContext): Promise<DictationStartResult>
  /** The last words still arrive. */
  stop(id: number): void
  cancel(id: number, reason: DictationCancelReason): void
  report?(id: number, outcome: DictationOutcome): void
  /** Hears of the runs that this page started. */
  onEvent(listener: (event: DictationEvent) => void): () => void
}
