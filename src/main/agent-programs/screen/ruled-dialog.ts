import { endsInKeyHints, isKeyHints } from './key-hints'
import { isBlank } from './text'

/** Claude Code draws a line over the full width above its dialogs, or leaves the command there that opened one. */
const UPPER_EDGE = /^[─━▔]{8,}$/
/** Stands above the first questions of a new one: the end of its picture, or its greeting where that has no room (seen in 2.1.358). */
const WELCOME = /^(?:\.{5,}█ █ {3}█ █\.{5}|Welcome to Claude Code v\S+$)/
const COMMAND = /^❯ (\/[a-z].*)$/
const PLAN_TITLE = /^Ready to code\?$/i
/** In plan mode, the file of the plan stands above the agent's own questions. */
const PLAN_FILE = /^Planning:/
const PLAN_FILE_ROWS = 5
/** Runs along a question of its own. */
const QUESTION_EDGE = /^│\s*/

/** The tabs of a question in several steps: "← ☒ Colour  ☐ Pages  ✔ Submit →", or "Ask  Colour ✔   Pages   Submit". */
export const TAB_BAR = /^(?:←\s+[☐☒☑✔]|Ask\s{2,}\S.*\s{2,}Submit$)/
/** Stands above a question of the agent's own, such as "☐ Colour" or "Ask · Colour". */
export const QUESTION_HEADER = /^(?:[☐☒☑✔]\s+\S|Ask · \S)/
/** What the last page of several questions asks, in these words or without any. */
export const SUBMIT_QUESTION = 'Ready to submit your answers?'
const SUBMIT_OPTION = /1\.\s+Submit answers$/
/** Highlight, number, label. An arrow stands in front where the list goes on beyond what it shows. */
export const NUMBERED_OPTION = /^\s*(?:([❯›>])|[↑↓])?\s*(\d{1,2})\.\s+(\S.*)$/

/** Such a dialog from its upper edge on; null where nothing has one, or where that has left the screen. */
export function ruledDialog(rows: readonly string[]): readonly string[] | null {
  const isEdge = (row: string) => UPPER_EDGE.test(row) || WELCOME.test(row)
  const edge = rows.findLastIndex(
    (row, index) => isEdge(row.trimEnd()) && beginsDialog(rows.slice(index + 1)),
  )
  const command = rows.findLastIndex(row => /^\S/.test(row))
  const top = command > edge && isCommandOpen(rows.slice(command)) ? command : edge
  return top < 0 ? null : withoutPlanFile(top === 0 ? rows : rows.slice(top))
}

function withoutPlanFile(dialog: readonly string[]): readonly string[] {
  const first = dialog.findIndex((row, index) => index > 0 && !isBlank(row))
  if (first < 0 || !PLAN_FILE.test(dialog[first]!.trim())) return dialog
  const rows = dialog.slice(first, first + PLAN_FILE_ROWS)
  const header = rows.findIndex(row => TAB_BAR.test(row.trim()) || QUESTION_HEADER.test(row.trim()))
  return header < 0 ? dialog : [dialog[0]!, ...dialog.slice(first + header)]
}

const isCommandOpen = ([command = '', ...below]: readonly string[]) =>
  COMMAND.test(command.trimEnd()) && endsInKeyHints(below.filter(row => !isBlank(row)))

/** Menus between two lines have their question above both. */
function beginsDialog(below: readonly string[]): boolean {
  const first = below.find(row => !isBlank(row))
  return first !== undefined && !NUMBERED_OPTION.test(first) && !isKeyHints(first)
}

/**
 * What a command has opened says what it is in its first row, with its tabs behind that. Null for dialogs in which the agent
 * asks something.
 */
export function panelTitle([edge = '', ...rows]: readonly string[]): string | null {
  const command = COMMAND.exec(edge.trimEnd())
  if (command) return command[1]!
  const filled = rows.map(row => row.trim()).filter(row => row !== '')
  const [first = ''] = filled
  const asks =
    WELCOME.test(edge) || [PLAN_TITLE, TAB_BAR, QUESTION_HEADER].some(heading => heading.test(first))
  const isPanel = edge.startsWith('▔') || (endsInKeyHints(filled) && !filled.some(row => /[?？]$/.test(row)))
  return isPanel && !asks ? first.split(/\s{2,}/)[0]! : null
}

/** What the agent itself asks in a dialog, also without a question mark; null in other dialogs. */
export function agentQuestion(dialog: readonly string[]): string | null {
  const [header = '', ...rows] = dialog
    .slice(1)
    .map(row => row.trim())
    .filter(row => row !== '')
  if (!TAB_BAR.test(header) && !QUESTION_HEADER.test(header)) return null
  const firstOption = rows.findIndex(row => NUMBERED_OPTION.test(row))
  if (firstOption < 0) return null
  return SUBMIT_OPTION.test(rows[firstOption]!) ? SUBMIT_QUESTION : said(rows.slice(0, firstOption))
}

const said = (rows: readonly string[]) => rows.map(row => row.replace(QUESTION_EDGE, '')).join(' ')
