/** Fails when the answer takes longer. */
export function withTimeout<Answer>(answer: Promise<Answer>, timeoutMs: number): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('tellwick: no answer in time')), timeoutMs)
    // An answer that comes late changes nothing, and either outcome clears the timer.
    answer.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
