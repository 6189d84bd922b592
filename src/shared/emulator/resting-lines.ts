import { type LineParts, letLinesRest, RestingLine } from './internals'

/** Both the page and Node.js have it; the types of this folder know neither. */
declare const setTimeout: (task: () => void, ms: number) => unknown

/** Whoever printed or read lines often does so again. */
const AWAKE_MS = 1000
/** So many lines take about a millisecond. */
const STEP_LINES = 500
const NUMBERS_PER_CELL = 3
/** A cell of the usual width in which nothing stands. */
const BLANK = 1 << 22

interface GrowingEmulator {
  onWriteParsed(listener: () => void): unknown
  onResize(listener: () => void): unknown
}

/**
 * A little after lines have entered an emulator's history, or were laid out anew there, they rest, if they may by then.
 * Answers what to call once they may.
 */
export function restingHistory(emulator: GrowingEmulator, mayRest = () => true): () => void {
  let isDue = false
  const rest = () => {
    isDue = false
    if (mayRest()) void letHistoryRest(emulator)
  }
  const restLater = () => {
    if (!isDue) setTimeout(rest, AWAKE_MS)
    isDue = true
  }
  emulator.onWriteParsed(restLater)
  emulator.onResize(restLater)
  return restLater
}

/**
 * The emulator keeps twelve bytes for each cell of its history, also where nothing stands: some 15 MB for 10,000 lines.
 * As text, with its colours and links, it takes a tenth of that. Each line comes back when somebody asks for it.
 */
export async function letHistoryRest(emulator: object): Promise<void> {
  while (letLinesRest(emulator, STEP_LINES, line => new PackedLine(line))) {
    await new Promise<void>(resolve => setTimeout(resolve, 0))
  }
}

class PackedLine extends RestingLine {
  private readonly cells: string
  private readonly isWrapped: boolean
  private readonly combined: LineParts['_combined'] | undefined
  private readonly extended: LineParts['_extendedAttrs'] | undefined

  constructor(line: LineParts) {
    super()
    this.cells = pack(line._data)
    this.isWrapped = line.isWrapped
    // Most lines have none, and two empty objects would take as much as a short line.
    this.combined = filled(line._combined)
    this.extended = filled(line._extendedAttrs)
  }

  awaken(): LineParts {
    return {
      _data: unpack(this.cells),
      _combined: this.combined ?? {},
      _extendedAttrs: this.extended ?? {},
      isWrapped: this.isWrapped,
    }
  }
}

function filled<Values extends object>(values: Values): Values | undefined {
  for (const _ in values) return values
  return undefined
}

let bytes = new Uint8Array(4096)
let end = 0

/** Small numbers take one byte, and the largest five. */
function put(number: number): void {
  let rest = number
  while (rest > 127) {
    bytes[end++] = (rest & 127) | 128
    rest >>>= 7
  }
  bytes[end++] = rest
}

/**
 * Each run of cells of one look is its length, the look, and the characters. Blanks at the end are left out. A text of
 * bytes takes less than an array of them.
 */
function pack(cells: Uint32Array): string {
  // The most that the numbers of a cell can take.
  if (bytes.length < cells.length * 6) bytes = new Uint8Array(cells.length * 6)
  end = 0
  put(cells.length / NUMBERS_PER_CELL)
  let length = cells.length
  while (length > 0 && cells[length - 3] === BLANK && cells[length - 2] === 0 && cells[length - 1] === 0) {
    length -= NUMBERS_PER_CELL
  }
  for (let at = 0; at < length; ) {
    const foreground = cells[at + 1]!
    const background = cells[at + 2]!
    let next = at
    while (next < length && cells[next + 1] === foreground && cells[next + 2] === background) {
      next += NUMBERS_PER_CELL
    }
    put((next - at) / NUMBERS_PER_CELL)
    put(foreground)
    put(background)
    for (; at < next; at += NUMBERS_PER_CELL) put((cells[at]! ^ BLANK) >>> 0)
  }
  return String.fromCharCode.apply(null, bytes.subarray(0, end) as unknown as number[])
}

function unpack(text: string): Uint32Array {
  let position = 0
  const take = () => {
    let number = 0
    let factor = 1
    for (;;) {
      const byte = text.charCodeAt(position++)
      number += (byte & 127) * factor
      if (byte < 128) return number
      factor *= 128
    }
  }
  const cells = new Uint32Array(take() * NUMBERS_PER_CELL)
  let at = 0
  while (position < text.length) {
    const end = at + take() * NUMBERS_PER_CELL
    const foreground = take()
    const background = take()
    for (; at < end; at += NUMBERS_PER_CELL) {
      cells[at] = take() ^ BLANK
      cells[at + 1] = foreground
      cells[at + 2] = background
    }
  }
  for (; at < cells.length; at += NUMBERS_PER_CELL) cells[at] = BLANK
  return cells
}
