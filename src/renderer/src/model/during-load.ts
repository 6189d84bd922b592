import { changeModel } from './model'
import type { ModelChange } from './pushed-changes'

/** Changes that came during the first load, whose answer may be older than they are. Null once it has ended. */
let duringLoad: ModelChange[] | null = []

export function applyChange(change: ModelChange): void {
  duringLoad?.push(change)
  changeModel(change)
}

/** To be called when the first load has been put into the model. */
export function applyAfterLoad(): void {
  for (const change of duringLoad ?? []) changeModel(change)
  duringLoad = null
}
