/*
 * Builds the chat turns from the ledger's finished steps in one pass, in ledger order. User text
 * opens a turn of its own, and what follows gathers in the assistant turn at the end of the list.
 * Calls queue up until outputs take them from the front, so the order of steps decides which call
 * gets which text. A queued call is the same object as the part in its turn, so a late output
 * fills a part already placed. The builder lives for one pass, but the cut output stays on the
 * step for the next.
 */
import type { ConversationTurn, ToolPart, TurnPart } from '../../../shared/conversation/turns'
import { trimOutput } from '../tool-part'
import type { Step } from './step'

/** The conversation that a list of steps tells. */
export function turnsOf(steps: readonly Step[]): ConversationTurn[] {
  const builder = new TurnBuilder()
  for (const step of steps) {
    if (step.status !== 'DONE') continue
    if (step.type === 'USER_INPUT') builder.userInput(step)
    else if (step.type === 'PLANNER_RESPONSE') builder.plannerResponse(step)
    else if (step.type === 'GENERIC') builder.toolOutput(step)
  }
  return builder.turns
}

class TurnBuilder {
  readonly turns: ConversationTurn[] = []
  /** Calls without an output yet. The ledger doesn't say which call an output answers: it is the oldest one. */
  private waiting: ToolPart[] = []

  userInput(step: Step): void {
    const text = agyUserText(step.content)
    // Blank input returns before `settle`, so calls that still wait for an output keep waiting.
    if (text.trim() === '') return
    this.settle()
    this.turns.push({ role: 'user', ts: step.ts, parts: [{ kind: 'text', text }] })
  }

  plannerResponse(step: Step): void {
    const answered = step.content.trim() !== ''
    const parts: TurnPart[] = []
    if (step.thinking.trim() !== '') parts.push({ kind: 'thinking', text: step.thinking })
    if (answered) parts.push({ kind: 'text', text: step.content })
    if (step.calls.length > 0) {
      this.settle()
      // With calls A and B here, the next output fills A and the one after it B.
      this.waiting = step.calls.map(call => ({ kind: 'tool', ...call, output: '', state: 'pending' }))
      parts.push(...this.waiting)
    }
    if (parts.length === 0) return

    const turn = this.assistantTurn(step.ts)
    turn.parts.push(...parts)
    // Only text without calls, from a step with a time, ends the turn; later activity takes the
    // mark away again.
    if (answered && step.calls.length === 0 && step.ts) turn.done = { at: step.ts, started: true }
    else delete turn.done
  }

  toolOutput(step: Step): void {
    const call = this.waiting.shift()
    if (call) {
      showOutput(call, step)
      delete call.state
      delete this.assistantTurn(step.ts).done
      return
    }
    const part: ToolPart = {
      kind: 'tool',
      name: 'Tool output',
      summary: `Step ${step.index}`,
      input: '',
      output: '',
    }
    showOutput(part, step)
    // Leaving before `assistantTurn` keeps an empty output from opening a turn or moving `end_ts`.
    if (part.output.trim() === '') return
    const turn = this.assistantTurn(step.ts)
    turn.parts.push(part)
    delete turn.done
  }

  /** Calls that nothing will answer any more show as finished. */
  private settle(): void {
    for (const call of this.waiting) delete call.state
    this.waiting = []
  }

  private assistantTurn(ts: string | null): ConversationTurn {
    let turn = this.turns.at(-1)
    if (turn?.role !== 'assistant') {
      turn = { role: 'assistant', ts, parts: [] }
      this.turns.push(turn)
    }
    if (ts) turn.end_ts = ts
    return turn
  }
}

function showOutput(part: ToolPart, step: Step): void {
  // A later pass must stop here, because the first one emptied `content`.
  if (step.shown) {
    Object.assign(part, step.shown)
    return
  }
  trimOutput(part, agyResultText(step.content), `agy-step:${step.index}`)
  const { output, output_ref, output_size } = part
  step.shown = output_ref === undefined ? { output } : { output, output_ref, output_size }
  step.content = ''
}

const REQUEST_START = '<USER_REQUEST>'
const REQUEST_END = '</USER_REQUEST>'
const AFTER_REQUEST = /^\s*(?:$|<(?:ADDITIONAL_METADATA|USER_SETTINGS_CHANGE)(?:\s[^>]*)?>)/

/** The person's words, without the element that `agy` puts around them and what it adds after it. */
export function agyUserText(text: string): string {
  // The last closing tag counts, so a request that quotes the tag itself stays whole.
  const end = text.lastIndexOf(REQUEST_END)
  if (!text.startsWith(REQUEST_START) || end < 0) return text
  if (!AFTER_REQUEST.test(text.slice(end + REQUEST_END.length))) return text
  return text
    .slice(REQUEST_START.length, end)
    .replace(/^\r?\n/, '')
    .replace(/\r?\n$/, '')
}

/** A tool's output without the times that `agy` writes above it. */
export function agyResultText(content: string): string {
  return content.replace(/^(?:(?:Created|Completed) At: [^\n]*\n)+/, '')
}
