import { MASK, type MaskedLines } from '../../../shared/mask-secrets'
import { finish, type Steps } from '../../disk/steps'

/** Takes the secrets out of the lines of one text. */
export type MaskLines = (lines: readonly string[]) => Steps<MaskedLines>

const STEP_LINES = 500

/** What a phone sees of each page, and which hide a secret. */
export function* maskMemo(
  pages: readonly string[],
  mask: MaskLines,
): Steps<{ pages: string[]; hidden: boolean[] }> {
  const masked: string[] = []
  for (const page of pages) {
    const { lines } = yield* mask(page.split('\n'))
    masked.push(lines.join('\n'))
    yield
  }
  const marks = (text: string) => text.split(MASK).length
  return { pages: masked, hidden: masked.map((page, index) => marks(page) > marks(pages[index]!)) }
}

/** Real lines by what a phone sees of them; null where two look alike. */
type SeenLines = Map<string, string | null>

/**
 * Puts back what a phone never saw into the pages that it sends: whole pages that it didn't change, and lines of which it saw
 * a shorter form. Null when it changed a line with a secret.
 */
export function* restoreMemo(
  current: readonly string[],
  submitted: readonly string[],
  mask: MaskLines,
): Steps<string[] | null> {
  const { pages: seenPages } = yield* maskMemo(current, mask)
  const lines = current.map(page => page.split('\n'))
  const known = new Set(lines.flat())
  const forms: (string | null)[][] = []
  for (const page of lines) forms.push(yield* seenForms(page, mask))
  const seenInPage = lines.map((page, index) => seenLines(page, forms[index]!))
  const seenAnywhere: SeenLines = new Map()
  for (const seen of seenInPage) for (const [line, real] of seen) addSeen(seenAnywhere, line, real)

  const taken = new Set<number>()
  const restored: string[] = []
  for (const [index, page] of submitted.entries()) {
    yield
    const isSame = (at: number) => !taken.has(at) && seenPages[at] === page
    const source = isSame(index) ? index : current.findIndex((_, at) => isSame(at))
    if (source >= 0) {
      taken.add(source)
      restored.push(current[source]!)
      continue
    }
    const own = lines[index] ?? []
    const ownLines = new Set(own)
    const seen = seenInPage[index]
    const rebuilt = page.split('\n').map((line, at) => {
      if (forms[index]?.[at] === line) return own[at]!
      if (ownLines.has(line)) return line
      return seen?.get(line) ?? seenAnywhere.get(line) ?? line
    })
    if (rebuilt.some(line => line.includes(MASK) && !known.has(line))) return null
    restored.push(rebuilt.join('\n'))
  }
  return restored
}

/** How a phone sees the lines that are shown in another form but hide nothing; null for all others. */
function* seenForms(lines: readonly string[], mask: MaskLines): Steps<(string | null)[]> {
  const forms: (string | null)[] = []
  for (const line of lines) {
    const form = finish(mask([line])).lines[0] ?? ''
    forms.push(form !== line && !form.includes(MASK) ? form : null)
    if (forms.length % STEP_LINES === 0) yield
  }
  return forms
}

function seenLines(lines: readonly string[], forms: readonly (string | null)[]): SeenLines {
  const seen: SeenLines = new Map()
  for (const [at, form] of forms.entries()) if (form !== null) addSeen(seen, form, lines[at]!)
  return seen
}

function addSeen(seen: SeenLines, form: string, line: string | null): void {
  const known = seen.get(form)
  seen.set(form, known === undefined || known === line ? line : null)
}
