/** What the scripts of a remote session say of its connection, in the terminal's output. */
export type StateMarker =
  | { state: 'connecting' | 'fresh' }
  /** Without tmux, all that runs on the host, below this process, ends with the connection. */
  | { state: 'connected'; hostPid?: number }
  /** Seconds until the next try. */
  | { state: 'waiting'; retryIn?: number }

const PREFIX = '6973;orvane-remote;'
const MARKER = new RegExp(
  `\\x1b\\]${PREFIX}(?:(connecting|fresh|waiting)(?::(\\d{1,4}))?|connected(?::(\\d{1,10}))?)\\x07`,
  'g',
)
const LONGEST = `\x1b]${PREFIX}connected:9999999999\x07`.length

/** A line of "sh" that prints a marker. `value` is what the shell knows its number by. */
export function markerLine(state: StateMarker['state'], value?: string): string {
  const end = value === undefined ? "\\007'" : `:%s\\007' ${value}`
  return `printf '\\033]${PREFIX}${state}${end}`
}

/** Finds the markers in a terminal's output, also those that come in two pieces. */
export class MarkerReader {
  /** The end of the last piece, when a marker may have begun in it. */
  private begun = ''

  read(data: string): StateMarker[] {
    const text = this.begun + data
    const found = [...text.matchAll(MARKER)]
    const last = found.at(-1)
    const rest = text.slice(Math.max(last ? last.index + last[0].length : 0, text.length - LONGEST + 1))
    const begin = rest.lastIndexOf('\x1b')
    this.begun = begin < 0 ? '' : rest.slice(begin)
    return found.map(([, state, seconds, pid]) => {
      if (!state) return { state: 'connected', ...(pid && { hostPid: Number(pid) }) }
      if (state === 'waiting') return { state, ...(seconds && { retryIn: Number(seconds) }) }
      return { state: state as 'connecting' }
    })
  }
}
