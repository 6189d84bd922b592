/** Runs tasks of one name one after the other. */
export type Lock = <Answer>(name: string, task: () => Promise<Answer>) => Promise<Answer>

/** Among all pages of the origin. Browsers have that only where the page came encrypted or from this machine. */
export const webLock = (): Lock =>
  globalThis.navigator?.locks ? (name, task) => navigator.locks.request(name, task) as never : createLock()

export function createLock(): Lock {
  const last = new Map<string, Promise<unknown>>()
  return (name, task) => {
    const answer = (last.get(name) ?? Promise.resolve()).then(task, task)
    last.set(name, answer)
    return answer
  }
}
