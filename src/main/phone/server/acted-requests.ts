const REMEMBERED_MS = 10 * 60_000

/**
 * What came of requests that did something. When an answer is lost on its way, the phone asks again under the same id, and
 * nothing is done twice.
 */
export class ActedRequests {
  /** The oldest first. */
  private readonly answers = new Map<string, { at: number; answer: unknown }>()

  constructor(private readonly now: () => number = Date.now) {}

  /** Acts, unless that was asked for before and `counts`. Without an id, it always acts. */
  once<Answer>(
    owner: string,
    id: unknown,
    act: () => Answer,
    counts: (answer: Answer) => boolean = () => true,
  ): Answer {
    if (typeof id !== 'string' || id === '') return act()
    this.forgetOld()
    const key = JSON.stringify([owner, id])
    const known = this.answers.get(key)
    if (known) return known.answer as Answer
    const answer = act()
    if (counts(answer)) this.answers.set(key, { at: this.now(), answer })
    return answer
  }

  clear(): void {
    this.answers.clear()
  }

  private forgetOld(): void {
    for (const [key, { at }] of this.answers) {
      if (this.now() - at <= REMEMBERED_MS) return
      this.answers.delete(key)
    }
  }
}
