/** One row of what `npm run bench` prints. A row outside its bounds makes the run fail. */
export interface Measurement {
  name: string
  value: number
  /** For people, for example "MB/s"; left out for a ratio. */
  unit?: string
  atLeast?: number
  atMost?: number
}

/** What a file `bench/name.bench.ts` exports as its default. */
export type Benchmark = () => Promise<Measurement[]>

export function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[values.length >> 1]!
}
