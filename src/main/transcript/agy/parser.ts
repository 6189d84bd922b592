import { keepUnchanged } from '../../../shared/conversation/keep-unchanged'
import { type RecordParser, recordsIn } from '../parser'
import { addStep, type Step } from './step'
import { turnsOf } from './turns'

/**
 * Reads the step ledger of an Antigravity conversation. It keeps the steps and builds the turns at every look,
 * since a step may be logged again.
 */
export function createAgyTranscriptParser(): RecordParser {
  const steps: Step[] = []
  return {
    take: record => addStep(steps, record),
    write(text) {
      for (const record of recordsIn(text)) addStep(steps, record)
    },
    snapshot(tail = '', earlier = []) {
      if (tail.trim() === '') return keepUnchanged(earlier, turnsOf(steps))
      const preview = [...steps]
      for (const record of recordsIn(tail)) addStep(preview, record)
      return keepUnchanged(earlier, turnsOf(preview))
    },
  }
}
