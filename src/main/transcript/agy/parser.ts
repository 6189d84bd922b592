import type { TranscriptParser } from '../parser'
import { addSteps, type Step } from './step'
import { turnsOf } from './turns'

/**
 * Reads the step ledger of an Antigravity conversation. It keeps the steps and builds the turns at every look,
 * since a step may be logged again.
 */
export function createAgyTranscriptParser(): TranscriptParser {
  const steps: Step[] = []
  return {
    write: text => addSteps(steps, text),
    snapshot(tail = '') {
      if (tail.trim() === '') return turnsOf(steps)
      const preview = [...steps]
      addSteps(preview, tail)
      return turnsOf(preview)
    },
  }
}
