import { createHash } from 'node:crypto'
import { isRecord } from '../../disk/json-record'
import { PrivateList } from '../private-list'

/** Longer than any phone repeats. */
const REMEMBERED_MS = 10 * 60_000

/** A request that types, by a name that tells nothing of it. */
interface KeptRequest {
  key: string
  /** In milliseconds since the epoch. */
  at: number
}

export interface Once<Answer> {
  /** Why it isn't done now, if so. */
  refusal?(): Answer | null
  /** Whether it was done. */
  counts?(answer: Answer): boolean
  /**
   * Given for what must not be done twice either when phones are turned off meanwhile, or Orvane ends: its id is on the disk
   * before it is done. Answers whoever asks again when nobody knows any more what came of it.
   */
  unknown?: (() => Answer) | undefined
}

/**
 * What came of requests that did something. When an answer is lost on its way, the phone asks again under the same id, and
 * nothing is done twice.
 */
export class ActedRequests {
  /** The oldest first. */
  private readonly answers = new Map<string, { at: number; answer: unknown }>()
  private readonly file: PrivateList<KeptRequest>
  private kept: KeptRequest[]

  constructor(
    path: string,
    private readonly now: () => number = Date.now,
  ) {
    this.file = new PrivateList(path, 'requests', isKept)
    this.kept = this.file.read()
  }

  /** Acts, unless that was asked for before and `counts`. Without an id, it always acts. */
  once<Answer>(
    owner: string,
    id: unknown,
    act: () => Answer,
    { refusal = () => null, counts = () => true, unknown }: Once<Answer> = {},
  ): Answer {
    if (typeof id !== 'string' || id === '') return refusal() ?? act()
    this.forgetOld()
    const key = JSON.stringify([owner, id])
    const known = this.answers.get(key)
    if (known) return known.answer as Answer
    const name = createHash('sha256').update(key).digest('base64url')
    if (unknown && this.kept.some(request => request.key === name)) return unknown()
    const refused = refusal()
    if (refused) return refused
    if (unknown) this.keep(name)
    const answer = act()
    if (counts(answer)) this.answers.set(key, { at: this.now(), answer })
    return answer
  }

  /** Forgets the answers. What was kept is still not done twice. */
  clear(): void {
    this.answers.clear()
  }

  private keep(key: string): void {
    this.kept = [...this.kept, { key, at: this.now() }]
    try {
      this.file.write(this.kept)
    } catch (error) {
      // Nobody's words wait for a disk that is full.
      console.error('[phone] what was typed may be typed again after a new start:', error)
    }
  }

  private forgetOld(): void {
    const isOld = ({ at }: { at: number }) => this.now() - at > REMEMBERED_MS
    this.kept = this.kept.filter(request => !isOld(request))
    for (const [key, answer] of this.answers) {
      if (!isOld(answer)) return
      this.answers.delete(key)
    }
  }
}

/** Whether the time has passed until which a phone wanted something. The others want it whenever it comes. */
export const isLate = (until: unknown): boolean => typeof until === 'number' && Date.now() > until

const isKept = (value: unknown): value is KeptRequest =>
  isRecord(value) && typeof value['key'] === 'string' && typeof value['at'] === 'number'
