import { setTimeout as sleep } from 'node:timers/promises'
import type { UnsentReason } from '../../../shared/conversation/chat-result'
import { ownerOf } from '../../../shared/drafts'
import { isRecord } from '../../disk/json-record'
import type { Drafts } from '../../drafts/drafts'
import type { QueuedMessage } from './queued-message'
import { UNSENT_MESSAGES, type UnsentRow } from './unsent-messages'

const KIND = 'waiting'
/** A disk that hangs must not keep a message from its agent. */
const LONGEST_SAVE_MS = 1000

/** A message as it is kept for the next start. */
interface KeptMessage {
  id: string
  text: string
  /** Of its sender, when that is another device. */
  origin?: string
  /** Why it wasn't sent; missing as long as it waits. */
  reason?: UnsentReason
  message?: string
  /** When it began to be typed: only the conversation knows whether it was sent. */
  typedAt?: number
}

type Waiting = Pick<QueuedMessage, 'id' | 'text' | 'sender'> & Partial<UnsentRow>

/** Keeps the messages that were accepted until their agents have them: Orvane may end at any time. */
export class KeptMessages {
  private readonly underway = new Map<string, readonly Waiting[]>()

  constructor(
    private readonly keeper: Pick<Drafts, 'all' | 'write' | 'saved'>,
    /** Those that nobody types at the moment, in their order. */
    private readonly waiting: (sessionId: string) => readonly Waiting[],
  ) {}

  /** Does what sends a message, or leaves it waiting. */
  async during<Result>(sessionId: string, message: Waiting, work: () => Promise<Result>): Promise<Result> {
    const stopKeeping = this.keep(sessionId, message)
    try {
      await Promise.race([this.keeper.saved(), sleep(LONGEST_SAVE_MS)])
      return await work()
    } finally {
      stopKeeping()
    }
  }

  /** Keeps a message that is about to be typed. Answers the function for when its fate is known. */
  keep(sessionId: string, { id, text, sender }: Waiting): () => void {
    const message = { id, text, sender, typedAt: Date.now() }
    const others = () => (this.underway.get(sessionId) ?? []).filter(other => other !== message)
    this.underway.set(sessionId, [...others(), message])
    this.note(sessionId)
    return () => {
      this.underway.set(sessionId, others())
      this.note(sessionId)
    }
  }

  /** Something waits there now, or no longer does. */
  note(sessionId: string): void {
    const underway = this.underway.get(sessionId) ?? []
    const waiting = this.waiting(sessionId).filter(({ id }) => !underway.some(message => message.id === id))
    const kept = [...underway, ...waiting].map(
      ({ id, text, sender, reason, message, typedAt }): KeptMessage => ({
        id,
        text,
        ...(sender?.origin !== undefined && { origin: sender.origin }),
        ...(reason && { reason, message }),
        ...(typedAt !== undefined && { typedAt }),
      }),
    )
    this.keeper.write(`${KIND}:${sessionId}`, kept.length > 0 ? kept : null)
    void this.keeper.saved()
  }

  /** By their sessions. Nothing types them by itself. */
  ofLastRun(): Map<string, UnsentRow[]> {
    const places = Object.entries(this.keeper.all()).flatMap(
      ([place, { value }]): [string, UnsentRow[]][] => {
        const { kind, id } = ownerOf(place)
        return kind === KIND && Array.isArray(value) ? [[id, value.filter(isKept).map(rowOf)]] : []
      },
    )
    return new Map(places)
  }
}

function rowOf({ id, text, origin, reason, message, typedAt }: KeptMessage): UnsentRow {
  // With its terminal, an input line is gone that held a message.
  const isKnown = reason !== undefined && message !== undefined && reason !== 'not_submitted'
  return {
    id,
    text,
    ...(isKnown ? { reason, message } : { reason: 'ended', message: UNSENT_MESSAGES.ended }),
    // Whoever loses access takes the messages along at that moment.
    sender: origin === undefined ? undefined : { origin, allowed: () => true },
    goneReadings: 0,
    ...(typedAt !== undefined && { typedAt }),
  }
}

function isKept(value: unknown): value is KeptMessage {
  if (!isRecord(value)) return false
  const { id, text, origin, reason, message, typedAt } = value
  const isText = (field: unknown) => field === undefined || typeof field === 'string'
  return (
    typeof id === 'string' &&
    typeof text === 'string' &&
    [origin, message].every(isText) &&
    (reason === undefined || (typeof reason === 'string' && reason in UNSENT_MESSAGES)) &&
    (typedAt === undefined || typeof typedAt === 'number')
  )
}
