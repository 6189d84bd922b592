/**
 * What the emulator keeps to itself and we need all the same. This is the only place that reaches for it, and a test
 * tells when a new version lacks a part of it. Everything here then does nothing, or answers null.
 */
interface Core {
  buffers?: {
    active?: Partial<EmulatorInternals['buffer']> & {
      ybase?: number
      savedX?: number
      savedY?: number
      savedCurAttrData?: unknown
    }
    normal?: { ybase?: number; savedY?: number; lines?: LineList }
    alt?: { lines?: LineList & { maxLength: number } }
    _activeBuffer?: unknown
  }
  coreService?: { isCursorHidden?: boolean }
  coreMouseService?: { activeEncoding?: string }
  unicodeService?: { _activeProvider?: WidthProvider }
  _inputHandler?: {
    _curAttrData?: unknown
    onColor?(listener: (requests: ColourRequest[]) => void): unknown
    _parser?: {
      reset(): void
      registerCsiHandler(
        sequence: { final: string },
        handle: (sequence: { params: Int32Array }) => false | Promise<false>,
      ): unknown
    }
    /** Where it stands in a text whose parsing was interrupted. */
    _parseStack?: { paused: boolean }
  }
  _oscLinkService?: Partial<LinkKeeper>
  _writeBuffer?: { _action?: Parse }
  _bufferService?: { isUserScrolling?: boolean }
  _handleColorEvent?(requests: ColourRequest[]): void
  _renderService?: {
    _renderRows?: DrawRows
    /** Out of sight, a new size waits here until the page is idle. */
    _pausedResizeTask?: { flush(): void }
    _handleIntersectionChange?(entry: { isIntersecting: boolean }): void
    handleSelectionChanged?: DrawSelection
    _renderer?: {
      value?: Partial<Record<'renderRows' | 'clear', (...rows: number[]) => void>> & {
        _selectionRenderModel?: { clear(): void }
      }
    }
  }
  _compositionHelper?: {
    _isComposing?: boolean
    _compositionView?: { classList: { remove(name: string): void } }
    /** Called when a composition ends, and for keys that aren't part of one. */
    _finalizeComposition?(isAtEnd: boolean): void
    /** Called for each key that an input method has taken. */
    _handleAnyTextareaChanges?(): void
  }
  _viewport?: {
    queueSync?(): void
    /** Where the person last scrolled to. */
    _latestYDisp?: number
    _sync?(...row: number[]): void
    scrollLines?(...args: unknown[]): void
    scrollToLine?(...args: unknown[]): void
  }
}

const PARTS = [
  'buffers.active.x',
  'buffers.active.y',
  'buffers.active.scrollTop',
  'buffers.active.scrollBottom',
  'buffers.active.savedX',
  'buffers.active.savedCurAttrData',
  'buffers.normal.savedY',
  'buffers.alt.lines.maxLength',
  'buffers._activeBuffer',
  'coreService.isCursorHidden',
  'coreMouseService.activeEncoding',
  'unicodeService._activeProvider.charProperties',
  'buffers.normal.ybase',
  'buffers.normal.lines.get',
  'buffers.normal.lines.set',
  'buffers.normal.lines.recycle',
  '_inputHandler._curAttrData',
  '_inputHandler._parser.reset',
  '_inputHandler._parser.registerCsiHandler',
  '_inputHandler._parseStack.paused',
  '_oscLinkService.registerLink',
  '_oscLinkService.addLineToLink',
  '_oscLinkService.getLinkData',
  '_writeBuffer._action',
  '_bufferService.isUserScrolling',
]
const PAGE_PARTS = [
  '_inputHandler.onColor',
  '_handleColorEvent',
  '_renderService._renderRows',
  '_renderService._pausedResizeTask.flush',
  '_renderService._handleIntersectionChange',
  '_renderService.handleSelectionChanged',
  '_renderService._renderer.value.renderRows',
  '_renderService._renderer.value.clear',
  '_renderService._renderer.value._selectionRenderModel.clear',
  '_compositionHelper._isComposing',
  '_compositionHelper._compositionView.classList',
  '_compositionHelper._finalizeComposition',
  '_compositionHelper._handleAnyTextareaChanges',
  '_viewport.queueSync',
  '_viewport._sync',
  '_viewport.scrollLines',
  '_viewport.scrollToLine',
]

/** The parts that this emulator lacks; one in a page must be open. */
export function missingInternals(emulator: object): string[] {
  const parts = 'open' in emulator ? [...PARTS, ...PAGE_PARTS] : PARTS
  return parts.filter(path => {
    let part: unknown = coreOf(emulator)
    for (const name of path.split('.')) part = (part as Record<string, unknown> | undefined)?.[name]
    return part === undefined
  })
}

interface EmulatorInternals {
  /** The buffer that is on the screen. The cursor's row may be set. */
  buffer: { x: number; y: number; scrollTop: number; scrollBottom: number }
  /** Where the program goes back to when it restores the cursor, and with which look. */
  saved: { x: number; y: number; style: unknown }
  /** The look of the next character. */
  style: unknown
  cursorHidden: boolean
  /** How mouse events are written to the program: "DEFAULT", "SGR" or "SGR_PIXELS". */
  mouseEncoding: string
}

export function emulatorInternals(emulator: object): EmulatorInternals | null {
  const core = coreOf(emulator)
  const buffer = core?.buffers?.active
  if (!buffer) return null
  const { ybase = 0, savedX = 0, savedY = 0, savedCurAttrData } = buffer
  if (!hasNumbers(buffer)) return null
  return {
    buffer,
    saved: { x: savedX, y: Math.max(savedY - ybase, 0), style: savedCurAttrData },
    style: core._inputHandler?._curAttrData,
    cursorHidden: core.coreService?.isCursorHidden === true,
    mouseEncoding: core.coreMouseService?.activeEncoding ?? 'DEFAULT',
  }
}

/**
 * Takes in a text. When it answers a promise, it is called with the same text again, and with what the promise was kept
 * with.
 */
type Parse = (text: string, answer?: unknown) => unknown

/** `startAnew` forgets the sequence that the parser is in. */
export function changeParsing(
  emulator: object,
  change: (parse: Parse, startAnew: () => void) => Parse,
): void {
  const core = coreOf(emulator)
  const writes = core?._writeBuffer
  const parse = writes?._action
  if (!writes || !parse) return
  writes._action = change(parse, () => {
    const handler = core?._inputHandler
    handler?._parser?.reset()
    if (handler?._parseStack) handler._parseStack.paused = false
  })
}

/**
 * Sees the numbers of every control sequence with this end before the emulator goes by them, and may change them. The
 * emulator waits for a promise.
 */
export function watchNumbers(
  emulator: object,
  final: string,
  see: (numbers: Int32Array) => false | Promise<false>,
): void {
  coreOf(emulator)?._inputHandler?._parser?.registerCsiHandler({ final }, ({ params }) => see(params))
}

interface LineList {
  readonly length: number
  get(row: number): Line | undefined
  set(row: number, line: Line): void
  /** Drops the first line and answers it, to be written over as the last one. */
  recycle(): Line
}

interface Line {
  getString(column: number): string
  addCodepointToCell(column: number, character: number, cells: number): void
  /** Three numbers for each cell. */
  _data: Uint32Array
  /** What finds no room there, by column. */
  _combined: Readonly<Record<number, string>>
  _extendedAttrs: Readonly<Record<number, unknown>>
  length: number
  isWrapped: boolean
  resize(columns: number, filling: undefined): unknown
}

const limitedLines = new WeakSet<Line>()

export enum ColourRequestType {
  Report,
  Set,
  Restore,
}

/** What a program asks of one colour; without an index, of the whole palette. */
export interface ColourRequest {
  type: ColourRequestType
  /** Of the palette, or 256 for the text, 257 for the background and 258 for the cursor. */
  index?: number
  /** To be set: red, green and blue, up to 255. */
  color?: readonly number[]
}

export function watchColours(emulator: object, see: (requests: ColourRequest[]) => void): void {
  coreOf(emulator)?._inputHandler?.onColor?.(see)
}

/** Only for an emulator that is open. */
export function changeColours(emulator: object, requests: ColourRequest[]): void {
  coreOf(emulator)?._handleColorEvent?.(requests)
}

/** Characters that join one of so many code units are left out. This holds for all emulators that were made alike. */
export function limitJoinedCharacters(emulator: object, most: number): void {
  const line = coreOf(emulator)?.buffers?.normal?.lines?.get(0)
  const lines: Line | undefined = line && Object.getPrototypeOf(line)
  if (!lines?.addCodepointToCell || limitedLines.has(lines)) return
  limitedLines.add(lines)
  const add = lines.addCodepointToCell
  lines.addCodepointToCell = function (column, character, cells) {
    if (this.getString(column).length < most) add.call(this, column, character, cells)
  }
}

/** All that makes a line. */
export type LineParts = Pick<Line, '_data' | '_combined' | '_extendedAttrs' | 'isWrapped'>

/** Stands in a history for one of its lines, until the emulator or anybody else asks for that. */
export abstract class RestingLine {
  abstract awaken(): LineParts
}

let isOnlyRead = false

/** Reads lines without waking them. What they are read from must not change meanwhile. */
export function onlyRead<Reading>(read: () => Reading): Reading {
  isOnlyRead = true
  try {
    return read()
  } finally {
    isOnlyRead = false
  }
}

/** How each kind of list gives its lines without waking them. */
const plainGets = new Map<object, LineList['get']>()

/**
 * Puts others in place of lines that have left the screen, at most so many. Answers whether there may be more. All that
 * reads or changes lines asks the list for them, and gets them as they were.
 */
export function letLinesRest(
  emulator: object,
  most: number,
  rest: (line: LineParts) => RestingLine,
): boolean {
  const { ybase = 0, lines } = coreOf(emulator)?.buffers?.normal ?? {}
  if (!lines?.recycle) return false
  const get = plainGets.get(Object.getPrototypeOf(lines)) ?? wakeOnRequest(lines)
  let count = 0
  // The newest come last, so most often the first of these rests already.
  for (let row = ybase - 1; row >= 0 && count < most; row--) {
    const line = get.call(lines, row) as Line | RestingLine
    if (line instanceof RestingLine) continue
    lines.set(row, rest(line) as unknown as Line)
    count++
  }
  return count === most
}

/** This holds for all emulators that were made alike. */
function wakeOnRequest(list: LineList): LineList['get'] {
  const lists: LineList = Object.getPrototypeOf(list)
  const { get, recycle } = lists
  const { constructor: EmulatorLine } = Object.getPrototypeOf(get.call(list, 0))
  const awaken = (list: LineList, row: number, resting: RestingLine) => {
    const line: Line = new EmulatorLine(0)
    Object.assign(line, resting.awaken())
    line.length = line._data.length / NUMBERS_PER_CELL
    if (!isOnlyRead) list.set(row, line)
    return line
  }
  lists.get = function (row) {
    const line = get.call(this, row)
    return line instanceof RestingLine ? awaken(this, row, line) : line
  }
  lists.recycle = function () {
    const line = recycle.call(this)
    if (!(line instanceof RestingLine)) return line
    // Nobody asks any more what stood there.
    const blank: Line = new EmulatorLine(0)
    this.set(this.length - 1, blank)
    return blank
  }
  plainGets.set(lists, get)
  return get
}

export interface Link {
  readonly id?: string | undefined
  readonly uri: string
}

/** Numbers the links that programs print. The emulator notes these numbers with its cells; 0 is no link. */
interface LinkKeeper {
  registerLink(link: Link): number
  addLineToLink(number: number, line: number): void
  getLinkData(number: number): Link | undefined
}

export function replaceLinkKeeper(emulator: object, keeper: LinkKeeper): void {
  Object.assign(coreOf(emulator)?._oscLinkService ?? {}, keeper)
}

/**
 * A full-screen program has no history. But one that starts after the terminal became lower would get as many lines as
 * it lost, and the wheel would scroll old rows into sight. Nor has it anything beside the screen. But its lines would
 * keep what stood there when the terminal becomes narrower, for whoever reads them, and for a wider screen again.
 */
export function keepProgramsOnScreen(emulator: {
  onResize(listener: (size: { cols: number; rows: number }) => void): unknown
}): void {
  emulator.onResize(({ cols, rows }) => {
    const lines = coreOf(emulator)?.buffers?.alt?.lines
    if (lines?.length === 0) lines.maxLength = rows
    for (let row = 0; row < (lines?.length ?? 0); row++) cutLine(lines!.get(row)!, cols)
  })
}

function cutLine(line: Line, columns: number): void {
  if (line.length <= columns) return
  line.resize(columns, undefined)
  // Only half of a wide character fits there.
  const last = (columns - 1) * NUMBERS_PER_CELL
  if (line._data[last]! >> WIDTH_SHIFT === 2) line._data[last] = 1 << WIDTH_SHIFT
}

/**
 * Drops the lines but for the cursor's. A full-screen program keeps its screen: what is cleared is that which the
 * person finds behind it when it ends.
 */
export function clearLines(emulator: { clear(): void }): void {
  const buffers = coreOf(emulator)?.buffers
  const shown = buffers?.active
  const isCovered = buffers?.normal !== undefined && shown !== buffers.normal
  if (isCovered) buffers._activeBuffer = buffers.normal
  emulator.clear()
  if (!isCovered) return
  buffers.normal!.savedY = 0
  buffers._activeBuffer = shown
}

export interface WidthProvider {
  readonly version: string
  wcwidth(character: number): number
  charProperties(character: number, preceding: number): number
}

export function widthProvider(emulator: object): WidthProvider | undefined {
  return coreOf(emulator)?.unicodeService?._activeProvider
}

/**
 * Says whether new lines push those in sight up. The emulator itself stops that only once somebody has scrolled into its
 * history, not for who reads a part of a screen that is larger than its place.
 */
export function followOutput(emulator: object, follows: boolean): void {
  const service = coreOf(emulator)?._bufferService
  if (service) service.isUserScrolling = !follows
}

type DrawRows = (start: number, end: number, isUrgent?: boolean) => void
type DrawSelection = (start: unknown, end: unknown, isColumn: boolean) => void

/** Draws in this step. After a resize the emulator waits for the next frame, and this one would show it empty. */
export function drawNow(emulator: { readonly rows: number }): void {
  coreOf(emulator)?._renderService?._renderRows?.(0, emulator.rows - 1, true)
}

export function changeDrawing(emulator: object, change: (draw: DrawRows) => DrawRows): void {
  const service = coreOf(emulator)?._renderService
  const draw = service?._renderRows?.bind(service)
  if (service && draw) service._renderRows = change(draw)
}

/** Leaves the picture as it is while that is asked for. Afterwards, the emulator has to be asked for a new one. */
export function drawNothingWhile(isHeld: () => boolean, emulator: object): void {
  const renderer = coreOf(emulator)?._renderService?._renderer?.value
  for (const name of ['renderRows', 'clear'] as const) {
    const change = renderer?.[name]?.bind(renderer)
    if (renderer && change) renderer[name] = (...rows) => (isHeld() ? undefined : change(...rows))
  }
}

/** Without a graphics processor, the emulator draws the last selection again after each resize, unless it is made to forget it. */
export function changeSelectionDrawing(
  emulator: object,
  change: (draw: DrawSelection) => DrawSelection,
): void {
  const service = coreOf(emulator)?._renderService
  const draw = service?.handleSelectionChanged?.bind(service)
  if (!service || !draw) return
  service.handleSelectionChanged = change((start, end, isColumn) => {
    if (!start || !end) service._renderer?.value?._selectionRenderModel?.clear()
    draw(start, end, isColumn)
  })
}

/**
 * Keeps the emulator from reading its hidden field for what input methods have written there. It still shows what is being
 * composed, until the function that this answers is called.
 */
export function leaveComposedText(emulator: object): () => void {
  const helper = coreOf(emulator)?._compositionHelper
  if (!helper?._finalizeComposition || !helper._handleAnyTextareaChanges) return () => {}
  helper._finalizeComposition = () => {}
  helper._handleAnyTextareaChanges = () => {}
  return () => {
    helper._isComposing = false
    helper._compositionView?.classList.remove('active')
  }
}

/** The emulator draws nothing while it is out of sight, and learns late that it came back. */
export function noteOnScreen(emulator: object): void {
  coreOf(emulator)?._renderService?._handleIntersectionChange?.({ isIntersecting: true })
}

/** The emulator measures its scroll area when its content changes, but not when its font or its place does. */
export function measureScrollArea(emulator: object): void {
  coreOf(emulator)?._viewport?.queueSync?.()
}

export interface Measuring {
  /** Called for every line that is printed. */
  measure(): void
  beforeScrolling(): void
}

export function changeMeasuring(emulator: object, change: (measure: () => void) => Measuring): void {
  const viewport = coreOf(emulator)?._viewport
  if (!viewport?._sync || !viewport.scrollLines || !viewport.scrollToLine) return
  const syncAsDrawn = viewport._sync.bind(viewport)
  const sync = (...row: number[]) => {
    // With its former height, a screen that has become smaller would end further up, and count as scrolled by the person.
    coreOf(emulator)?._renderService?._pausedResizeTask?.flush()
    syncAsDrawn(...row)
  }
  const { measure, beforeScrolling } = change(() => {
    // The emulator has ended meanwhile.
    if (!coreOf(emulator)?._renderService?._renderer?.value) return
    // Otherwise the scroll bar stays behind when the screen has come back to where the person last scrolled to.
    viewport._latestYDisp = undefined
    sync()
  })
  viewport._sync = (...row) => (row.length > 0 ? sync(...row) : measure())
  for (const name of ['scrollLines', 'scrollToLine'] as const) {
    const scroll = viewport[name]!.bind(viewport)
    viewport[name] = (...args) => {
      beforeScrolling()
      scroll(...args)
    }
  }
}

/** What a cell holds, in the first of its three numbers. */
const NUMBERS_PER_CELL = 3
const CHARACTER = 0x1fffff
const IS_COMBINED = 0x200000
const WIDTH_SHIFT = 22
const WHITE_SPACE = 0x20

let characters = new Uint16Array(256)

/**
 * A line's text up to the last character. The public way joins it one character at a time, which takes longer and
 * leaves much to clean up; null where only that can tell, as for emoji and combined characters.
 */
export function quickText(line: object): string | null {
  const { _data: data, length = 0 } =
    (line as { _line?: { _data?: Uint32Array; length?: number } })._line ?? {}
  if (!(data instanceof Uint32Array)) return null
  if (characters.length < length) characters = new Uint16Array(length)
  let count = 0
  let end = 0
  for (let column = 0; column < length; ) {
    const content = data[column * NUMBERS_PER_CELL]!
    const character = content & CHARACTER
    if (content & IS_COMBINED || character > 0xffff) return null
    characters[count++] = character || WHITE_SPACE
    if (character) end = count
    // A wide character takes two cells.
    column += content >> WIDTH_SHIFT || 1
  }
  return String.fromCharCode.apply(null, characters.subarray(0, end) as unknown as number[])
}

function coreOf(emulator: object): Core | undefined {
  return (emulator as { _core?: Core })._core
}

function hasNumbers(buffer: Partial<EmulatorInternals['buffer']>): buffer is EmulatorInternals['buffer'] {
  return [buffer.x, buffer.y, buffer.scrollTop, buffer.scrollBottom].every(value => typeof value === 'number')
}
