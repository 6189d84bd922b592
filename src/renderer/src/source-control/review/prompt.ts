import type { DiffLine } from '../../../../shared/source-control/review'

const MARKERS: Readonly<Record<DiffLine['type'], string>> = { add: '+', del: '-', context: ' ' }

const numberOf = ({ newNumber, oldNumber }: DiffLine) => newNumber ?? oldNumber

/** What an agent is told about lines of a file, or about the whole file when none is picked. */
export function buildReviewPrompt(path: string, lines: readonly DiffLine[], comment: string): string {
  if (lines.length === 0) return `${path} 를 봐줘\n\n${comment}`
  const first = lines.map(numberOf).find(Boolean)
  const cited = lines.map(line => {
    const number = String(numberOf(line) ?? '').padStart(4)
    return `  ${number} |${MARKERS[line.type]}${line.content}`
  })
  return [`${first ? `${path}:${first}` : path} 를 봐줘`, '', ...cited, '', comment].join('\n')
}
