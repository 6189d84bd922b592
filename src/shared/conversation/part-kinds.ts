import type { TextPart, TurnPart } from './turns'

/** Text that says something. */
function isProse(part: TurnPart): part is TextPart {
  return part.kind === 'text' && part.text.trim() !== ''
}

/** What the agent answers, in contrast to what it says while it works. */
export function isAnswer(part: TurnPart): part is TextPart {
  return isProse(part) && part.phase !== 'commentary'
}

function isWork(part: TurnPart): boolean {
  return part.kind !== 'text' || (isProse(part) && part.phase === 'commentary')
}

interface TurnSegment {
  kind: 'answer' | 'work'
  /** The index of the first part among the turn's parts. */
  start: number
  parts: TurnPart[]
}

const endsWithPerson = ({ parts }: TurnSegment) => {
  const last = parts.at(-1)!
  return last.kind === 'tool' && last.told !== undefined
}

/**
 * The runs of answers and of work in a turn. Empty texts belong to neither and don't end a run. What the person told the agent
 * in between does.
 */
export function turnSegments(parts: readonly TurnPart[]): TurnSegment[] {
  const segments: TurnSegment[] = []
  for (const [index, part] of parts.entries()) {
    const kind = isAnswer(part) ? 'answer' : isWork(part) ? 'work' : null
    if (!kind) continue
    const last = segments.at(-1)
    if (last?.kind === kind && !endsWithPerson(last)) last.parts.push(part)
    else segments.push({ kind, start: index, parts: [part] })
  }
  return segments
}
