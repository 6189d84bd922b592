import { isDeepStrictEqual } from 'node:util'
import { parse } from 'smol-toml'

const SEVERAL_LINES = 'notify spans multiple lines; refusing to edit config.toml automatically'
const NOT_FOUND = 'notify could not be found in config.toml; refusing to edit it automatically'

interface NotifyLine {
  /** As it stands in the file. */
  line: string
  /** Not necessarily what Codex could run. */
  value: unknown
}

/** The root `notify` of Codex's configuration; null without one. Fails when it can't be edited as one line. */
export function findNotify(config: string): NotifyLine | null {
  const { notify: value } = read(config)
  const { lines, index } = locate(config)
  if (index < 0) {
    if (value === undefined) return null
    throw new Error(NOT_FOUND)
  }
  const line = lines[index]!
  if (!isDeepStrictEqual(valueIn(line), value)) throw new Error(NOT_FOUND)
  return { line, value }
}

export function notifyLine(command: readonly string[]): string {
  return `notify = [${command.map(word => JSON.stringify(word)).join(', ')}]`
}

/** Puts a line in the place of the root `notify`, or takes that out. Everything else stays to the byte. */
export function withNotify(config: string, line: string | null): string {
  const found = findNotify(config)
  const { lines, index, rootEnd } = locate(config)
  const added = line === null ? [] : [withEndingLike(line, lines)]
  if (found) lines.splice(index, 1, ...added)
  else lines.splice(firstStatement(lines, rootEnd), 0, ...added)

  const edited = lines.join('\n')
  // What looks like a line of its own may stand inside another value.
  if (!isDeepStrictEqual(read(edited)['notify'], line === null ? undefined : valueIn(line)))
    throw new Error(NOT_FOUND)
  return edited
}

function locate(config: string) {
  const lines = config.split('\n')
  const firstTable = lines.findIndex(line => line.trimStart().startsWith('['))
  const rootEnd = firstTable < 0 ? lines.length : firstTable
  const index = lines.slice(0, rootEnd).findIndex(line => /^\s*notify\s*=/.test(line))
  return { lines, rootEnd, index }
}

/** Below the comment that heads the file. */
function firstStatement(lines: readonly string[], rootEnd: number): number {
  const index = lines.slice(0, rootEnd).findIndex(line => !/^\s*(?:#|$)/.test(line))
  return index < 0 ? rootEnd : index
}

function withEndingLike(line: string, lines: readonly string[]): string {
  return lines[0]?.endsWith('\r') && !line.endsWith('\r') ? `${line}\r` : line
}

function valueIn(line: string): unknown {
  try {
    return read(line.trimEnd())['notify']
  } catch {
    throw new Error(SEVERAL_LINES)
  }
}

function read(toml: string) {
  try {
    return parse(toml.replace(/^\uFEFF/, ''), { integersAsBigInt: 'asNeeded' })
  } catch (error) {
    // Below its first line, the message shows the place in the file.
    throw new Error(`config.toml could not be read: ${(error as Error).message.split('\n', 1)[0]}`)
  }
}
