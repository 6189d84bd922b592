import type { ToolPart } from '../../../../shared/conversation/turns'

export interface DiffLine {
  kind: 'same' | 'add' | 'del'
  text: string
}

/** The largest product of two line counts that is compared line by line. */
const MAX_CELLS = 250_000

const linesOf = (text: string) => (text === '' ? [] : text.split('\n'))

export function lineDiff(before: string, after: string): DiffLine[] {
  const [old, now] = [linesOf(before), linesOf(after)]
  const removed = (from: number) => old.slice(from).map(text => ({ kind: 'del' as const, text }))
  const added = (from: number) => now.slice(from).map(text => ({ kind: 'add' as const, text }))
  if (old.length * now.length > MAX_CELLS) return [...removed(0), ...added(0)]

  // The length of the longest common rest from each pair of lines on.
  const width = now.length + 1
  const common = new Uint32Array((old.length + 1) * width)
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = now.length - 1; j >= 0; j--) {
      const [below, right] = [common[(i + 1) * width + j]!, common[i * width + j + 1]!]
      common[i * width + j] =
        old[i] === now[j] ? common[(i + 1) * width + j + 1]! + 1 : Math.max(below, right)
    }
  }

  const lines: DiffLine[] = []
  let [i, j] = [0, 0]
  while (i < old.length && j < now.length) {
    if (old[i] === now[j]) {
      lines.push({ kind: 'same', text: old[i]! })
      i++
      j++
    } else if (common[(i + 1) * width + j]! >= common[i * width + j + 1]!) {
      lines.push({ kind: 'del', text: old[i++]! })
    } else lines.push({ kind: 'add', text: now[j++]! })
  }
  return [...lines, ...removed(i), ...added(j)]
}

/** Between two edits of one call. */
const GAP: DiffLine = { kind: 'same', text: '⋯' }

/** What a call changes in a file; null when it isn't an edit, or can't be read as one. */
export function toolChanges(
  { name, input: raw }: Pick<ToolPart, 'name' | 'input'>,
  input: Readonly<Record<string, unknown>>,
): DiffLine[] | null {
  const tool = name.toLowerCase()
  const edits = tool === 'edit' ? [input] : tool === 'multiedit' ? input['edits'] : null
  if (Array.isArray(edits) && edits.length > 0) {
    const changes = edits.map(editChanges)
    return changes.every(lines => lines !== null)
      ? changes.flatMap((lines, index) => (index > 0 ? [GAP, ...lines] : lines))
      : null
  }
  if (tool === 'write' && typeof input['content'] === 'string') return lineDiff('', input['content'])
  const patch =
    tool === 'apply_patch' ? (typeof input['input'] === 'string' ? input['input'] : raw) : patchIn(raw)
  return patch ? patch.split('\n').map(patchLine) : null
}

function editChanges(edit: unknown): DiffLine[] | null {
  const { old_string: before, new_string: after } = Object(edit) as Record<string, unknown>
  return typeof before === 'string' && typeof after === 'string' ? lineDiff(before, after) : null
}

const patchIn = (text: string) => (text.startsWith('*** Begin Patch') ? text : '')

/** With its sign: a patch is shown as it was written. */
function patchLine(text: string): DiffLine {
  const isAdded = text.startsWith('+') && !text.startsWith('+++')
  const isRemoved = text.startsWith('-') && !text.startsWith('---')
  return { kind: isAdded ? 'add' : isRemoved ? 'del' : 'same', text }
}
