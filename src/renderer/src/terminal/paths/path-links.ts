/*
 * Turns file paths in terminal output into links that open the editor. For a row that the emulator
 * asks about, the rows wrapped around it are joined into one text, and two patterns search it.
 * Each match is led back to the screen through a list of cells that runs parallel to the text.
 * Both must stay in step, since an index in the one is used in the other.
 */
import type { IBuffer, IDisposable, ILink, ILinkProvider, Terminal } from '@xterm/xterm'
import { openFileInEditor, type Printer } from '../../open-outside'
import { type CellEntry, readRow, textOf } from './buffer-rows'

/** Longer lines are not read to their ends, in either direction. */
const MAX_LINE_LENGTH = 2048

const FILE_EXTENSIONS: readonly string[] =
  `tsx jsx cjs mjs cts mts ts js json mdx md scss sass less css html vue svelte py rb go rs java kt swift cpp hpp cs c
  h bash zsh sh fish yaml yml toml ini env sql graphql prisma php`.split(/\s+/)

/** A relative path is one when it begins with "./" or one of these. */
const FOLDERS =
  `src app lib pages components utils hooks types styles test tests spec __tests__ public assets api services models
  packages modules features core common shared apps`.split(/\s+/)

const PATH_START_GUARD = '(?<![:/\\w])'
/**
 * In a.json the alternative js fits first; this refuses it because an o follows, so that json gets
 * its turn. It also keeps a.pyc from passing as a.py.
 */
const EXTENSION_END_GUARD = '(?!\\w)'
const REST_OF_PATH = `[\\w./[\\]-]*\\.(?:${FILE_EXTENSIONS.join('|')})${EXTENSION_END_GUARD}`
const POSITION = '(?::(?<line>\\d+)(?::(?<column>\\d+))?)?'

const FILE_PATH_REGEX = new RegExp(
  `${PATH_START_GUARD}(?<path>(?:\\.{1,2}|${FOLDERS.join('|')})/${REST_OF_PATH})${POSITION}`,
  'g',
)
const ABSOLUTE_PATH_REGEX = new RegExp(`${PATH_START_GUARD}(?<path>/${REST_OF_PATH})${POSITION}`, 'g')

type OpenPath = (path: string, line?: number, column?: number) => void

/** Makes links of the file paths that programs print. */
export class FilePathLinkProvider implements ILinkProvider {
  constructor(
    private readonly terminal: Terminal,
    private readonly handler: OpenPath,
  ) {}

  provideLinks(lineNumber: number, callback: (links: ILink[] | undefined) => void): void {
    const { text, cells } = logicalLine(this.terminal.buffer.active, lineNumber - 1)
    const matches: RegExpExecArray[] = []
    for (const pattern of [FILE_PATH_REGEX, ABSOLUTE_PATH_REGEX]) {
      for (const match of text.matchAll(pattern)) {
        // The relative pattern runs first and wins: in ./src/a.py the absolute one would find
        // /src/a.py again from the second character on.
        if (!matches.some(earlier => overlap(earlier, match))) matches.push(match)
      }
    }
    const links = matches.map(match => this.linkTo(match, cells))
    callback(links.length > 0 ? links : undefined)
  }

  private linkTo({ 0: text, index, groups }: RegExpExecArray, cells: readonly CellEntry[]): ILink {
    const { path, line, column } = groups as { path: string; line?: string; column?: string }
    // Cells count from 0 and link ranges from 1, with both ends included. The range covers a
    // printed position such as :42:7 too.
    const [first, last] = [cells[index]!, cells[index + text.length - 1]!]
    return {
      text,
      range: { start: { x: first.col + 1, y: first.row + 1 }, end: { x: last.col + 1, y: last.row + 1 } },
      activate: event => {
        if (!event.metaKey && !event.ctrlKey) return
        this.handler(path, line ? Number(line) : undefined, column ? Number(column) : undefined)
      },
    }
  }
}

/** File paths in the terminal open in the editor. */
export function registerFilePathLinks(terminal: Terminal, { sessionId, cwd }: Printer): IDisposable {
  const open: OpenPath = (path, line, column) => void openFileInEditor({ path, line, column }, cwd, sessionId)
  return terminal.registerLinkProvider(new FilePathLinkProvider(terminal, open))
}

/**
 * The text that the terminal wrapped over several rows, as the program printed it, and for each unit of the text the
 * cell that shows it.
 */
function logicalLine(buffer: IBuffer, row: number): { text: string; cells: CellEntry[] } {
  const isContinued = (below: number) => buffer.getLine(below)?.isWrapped === true
  const entries = written(buffer, row)
  // The length is looked at before a row is added, so the last row may exceed the limit but is
  // never cut.
  for (let first = row, length = 0; first > 0 && isContinued(first) && length < MAX_LINE_LENGTH; ) {
    const above = written(buffer, --first)
    length += textOf(above).length
    entries.unshift(...above)
  }
  for (let next = row + 1, length = 0; isContinued(next) && length < MAX_LINE_LENGTH; next++) {
    const below = written(buffer, next)
    length += textOf(below).length
    entries.push(...below)
  }
  // A character of two units, as many emoji are, repeats its cell, or every later match would
  // point too far left.
  return {
    text: textOf(entries),
    cells: entries.flatMap(entry => Array.from({ length: entry.ch.length }, () => entry)),
  }
}

/**
 * Cells behind the last written one are left out, since as blanks they could split a path at the
 * wrap.
 */
function written(buffer: IBuffer, row: number): CellEntry[] {
  const reading = readRow(buffer, row)
  return reading ? reading.entries.filter(({ col }) => col < reading.painted) : []
}

function overlap(one: RegExpExecArray, other: RegExpExecArray): boolean {
  return one.index < other.index + other[0].length && other.index < one.index + one[0].length
}
