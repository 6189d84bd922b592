import { MASK } from '../../../shared/mask-secrets'
import { gently } from '../../disk/steps'

/** Takes the secrets out of the lines of one text. */
export type MaskLines = (lines: readonly string[]) => readonly string[]

/** What a phone sees of each page, and which hide a secret. */
export async function maskMemo(
  pages: readonly string[],
  mask: MaskLines,
): Promise<{ pages: string[]; hidden: boolean[] }> {
  const masked: string[] = []
  for await (const page of gently(pages)) masked.push(mask(page.split('\n')).join('\n'))
  const marks = (text: string) => text.split(MASK).length
  return { pages: masked, hidden: masked.map((page, index) => marks(page) > marks(pages[index]!)) }
}

/** Real lines by what a phone sees of them; null where two look alike. */
type SeenLines = Map<string, string | null>

/**
 * Puts back what a phone never saw into the pages that it sends: whole pages that it didn't change, and lines of which it saw
 * a shorter form. Null when it changed a line with a secret.
 */
export async function restoreMemo(
  current: readonly string[],
  submitted: readonly string[],
  mask: MaskLines,
): Promise<string[] | null> {
  const { pages: seenPages } = await maskMemo(current, mask)
  const lines = current.map(page => page.split('\n'))
  const known = new Set(lines.flat())
  const seenInPage: SeenLines[] = []
  for await (const page of gently(lines)) seenInPage.push(seenLines(page, mask))
  const seenAnywhere: SeenLines = new Map()
  for (const seen of seenInPage) for (const [line, real] of seen) addSeen(seenAnywhere, line, real)

  const taken = new Set<number>()
  const restored: string[] = []
  for (const [index, page] of submitted.entries()) {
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
      const standing = own[at]
      if (standing !== undefined && seenForm(standing, mask) === line) return standing
      if (ownLines.has(line)) return line
      return seen?.get(line) ?? seenAnywhere.get(line) ?? line
    })
    if (rebuilt.some(line => line.includes(MASK) && !known.has(line))) return null
    restored.push(rebuilt.join('\n'))
  }
  return restored
}

function seenLines(lines: readonly string[], mask: MaskLines): SeenLines {
  const seen: SeenLines = new Map()
  for (const line of lines) {
    const form = seenForm(line, mask)
    if (form !== null) addSeen(seen, form, line)
  }
  return seen
}

function addSeen(seen: SeenLines, form: string, line: string | null): void {
  const known = seen.get(form)
  seen.set(form, known === undefined || known === line ? line : null)
}

/** How a phone sees a line that is shown in another form but hides nothing; null for all others. */
function seenForm(line: string, mask: MaskLines): string | null {
  const form = mask([line])[0] ?? ''
  return form !== line && !form.includes(MASK) ? form : null
}
