import type { Frame } from 'puppeteer-core'
import { eventually } from '../test/eventually'

/** A frame with what it loads: until that has come, its document may still be replaced by another. */
export function loadedFrame(
  find: () => Promise<Frame | undefined> | Frame | undefined,
  selector: string,
): Promise<Frame> {
  return eventually(async () => {
    const frame = await find()
    if (!(await frame?.$(selector))) throw new Error(`No frame has loaded "${selector}"`)
    return frame!
  })
}
