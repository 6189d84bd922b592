// The pages' tests know no Node.js by their types.
declare const process: { cpuUsage(since?: object): { user: number } }

/** Milliseconds that the processor worked on something. Unlike the clock's, they don't grow on a busy machine. */
export function processorTime(work: () => void): number {
  const start = process.cpuUsage()
  work()
  return process.cpuUsage(start).user / 1000
}
