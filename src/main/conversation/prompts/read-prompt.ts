/*
 * Turns the rows of a Claude Code or Codex screen into a card with the question, its context,
 * options and kind, or into null when they don't clearly show an open dialog. readPrompt narrows
 * the screen to what stands under the input box; readDialog then cuts out a region, finds the
 * options in it, looks for the question above them and checks what follows below. The rows above
 * the options begin at the region's first row, so a row number found in one holds in the other.
 * readWholePlan works apart from this, on the terminal's history.
 */
import type { AgentPrompt, PromptOption, PromptStep } from '../../../shared/conversation/agent-prompt'
import { isBusyRow } from '../../agent-programs/screen/busy'
import { INPUT_BOX_RULE, linesUnderInputBox } from '../../agent-programs/screen/input-box'
import { endsInKeyHints } from '../../agent-programs/screen/key-hints'
import { startOfQuestion } from '../../agent-programs/screen/question'
import {
  agentQuestion,
  panelTitle,
  QUESTION_HEADER,
  ruledDialog,
  SUBMIT_QUESTION,
  TAB_BAR,
} from '../../agent-programs/screen/ruled-dialog'
import { collapseSpaces } from '../../agent-programs/screen/text'
import { readCodexMenu, readCodexPanel } from './codex-menu'
import { type ConfirmMenu, readConfirmMenu, scanUnnumbered } from './confirm-menu'
import { readMcpConfirm } from './mcp-confirm'
import {
  CUT_OFF,
  codexApprovalOption,
  codexQuestionOption,
  type OptionScan,
  scanOptions,
  withHiddenOptions,
  withWholeLabel,
} from './option-scan'
import {
  CHECKBOX,
  CODEX_APPROVAL,
  CODEX_ASK_HINT,
  CODEX_ASK_PROGRESS,
  CODEX_HINT,
  DIVIDER,
  ENDS_ASKING,
  ENTER_TO_CONFIRM,
  FOOTER,
  LOGIN_QUESTION,
  MENU_MARKERS,
  MORE_ABOVE,
  PLAN_CUSTOM,
  PLAN_FOOTER,
  PLAN_HEADING,
  PLAN_INTRODUCTION,
  PLAN_QUESTION,
  PLAN_QUESTION_START,
  REVIEW_HEADING,
  REVIEW_HEADING_ROW,
  REVIEW_OPTIONS,
  REVIEW_QUESTION,
  REVIEW_SUBMIT_ROW,
  SEPARATOR,
  SHORT_PLAN_QUESTION,
} from './patterns'
import {
  CONTEXT_MAX_LINES,
  cleanRow,
  cutQuestion,
  joinRows,
  MENU_REGION_LINES,
  menuIsLast,
  withoutPreview,
} from './rows'
import { sign } from './signature'

const REVIEW_MAX_LINES = 12
/** "Colour:  Blue" */
const SHORT_ANSWER = /^(\S[^:]*:\s{2,}\S.*)$/
/**
 * Bounds the plan as read from the screen; readWholePlan returns its rows without this limit.
 */
const PLAN_MAX_LINES = 40
const PAGE_END = /\s+↓$/
/**
 * The bound for explanation, heading included. What Codex asks approval for is held to
 * CONTEXT_MAX_LINES instead.
 */
const CONTEXT_MAX_ROWS = 2000
/** Stands at the right edge of the heading. */
const OF_SEVERAL = /\s{2,}(\d+ of \d+)$/
/**
 * Tested against trimmed rows, so the anchors hold however far a row is set in.
 */
const IS_NO_EXPLANATION = [/^╌{6,}$/, TAB_BAR, /^Tip:/, /^\(ctrl\+\S+ to [a-z ]+\)$/]
/** So many rows a question may take. */
const QUESTION_WRAP_ROWS = 4
/** What ends the explanation above a question: a rule, or something that was said before. */
const SAID_BEFORE = /^[❯>⏺●⎿]/

/** Those whose dialogs are read here. Nothing compiles while another one has cards. */
type Agent = 'claude' | 'codex'

/** What a dialog's rows tell, by their places in the region. */
interface Question {
  text: string
  /** Where its text begins and where it ends; -1 without such a row. */
  firstRow: number
  lastRow: number
  /**
   * The row of the heading or tabs that stand in for a review question no longer on the screen,
   * otherwise -1. The text is then SUBMIT_QUESTION instead of words from the rows.
   */
  reviewHeading: number
  /** Only Codex's requests to do something have it. */
  isCodexApproval: boolean
}

/**
 * The question that an agent's screen shows, or null. What can't be read with certainty reads as nothing: a dialog that
 * other output follows, for example, has been answered.
 */
export function readPrompt(screen: readonly string[], agent: Agent): AgentPrompt | null {
  const underBox = linesUnderInputBox(screen)
  // Compared by identity: an array other than the screen means that the rows under a box were
  // singled out. A busy row anywhere on the screen then rules a dialog out, even one above the
  // box, which the later check of the region would miss.
  if (underBox !== screen && screen.some(isBusyRow)) return null
  return readDialog(screen, underBox, agent) ?? (agent === 'codex' ? readCodexPanel(screen) : null)
}

/**
 * Works by elimination: each early return gives up on rows that don't add up to an open dialog,
 * and the card is built from what is left. Special menus are tried before the general scan.
 */
function readDialog(
  screen: readonly string[],
  underBox: readonly string[],
  agent: Agent,
): AgentPrompt | null {
  const codexMenu = agent === 'codex' ? readCodexMenu(underBox) : null
  if (codexMenu) return codexMenu
  // The preview box shares its rows with the options to its left, so it has to be cut away before
  // rows are read as labels.
  const { rows, preview } = withoutPreview(underBox)
  const dialog = agent === 'claude' ? ruledDialog(rows) : null
  // Empty rows go here, so from now on neighbouring indices mean neighbouring texts, whatever gaps
  // the screen had.
  const filled = (dialog ?? rows).map(cleanRow).filter(row => row !== '')
  const isCut = filled.some(row => MORE_ABOVE.test(row.trim()))
  // Without a ruled dialog or a row that tells of more above, just the last 30 filled rows count,
  // which keeps older output from matching the patterns. Rows that tell of more above are dropped
  // before any index is taken, so they end up in neither question nor context.
  const region = (dialog || isCut ? filled : filled.slice(-MENU_REGION_LINES)).filter(
    row => !MORE_ABOVE.test(row.trim()),
  )
  const mcp = agent === 'claude' ? readMcpConfirm(region) : null
  if (mcp) return mcp

  const text = region.join('\n')
  const isAgentsOwn = dialog !== null && agentQuestion(dialog) !== null
  const isMarked = MENU_MARKERS.test(text) || isAgentsOwn
  // Unmarked rows get through on the heading and submit row of a review, but that is provisional:
  // unless findQuestion also finds a review heading, they still end as null.
  if (!isMarked && !(REVIEW_HEADING_ROW.test(text) && REVIEW_SUBMIT_ROW.test(text))) return null

  const numbered = scanOptions(region)
  // Also true for a plain region without options, which then keeps its empty scan. Rows without
  // numbers are tried as options just in a ruled or cut-off dialog.
  const hasAnswers = numbered.options.length > 0 || !(dialog || isCut)
  const shown = hasAnswers ? numbered : (scanUnnumbered(region) ?? numbered)
  const below = region.slice(shown.lastRow + 1)
  const scan = isAgentsOwn ? withHiddenOptions(shown, below) : shown
  const isCodexQuestion = agent === 'codex' && CODEX_ASK_HINT.test(joinRows(below))
  const above = scan.firstRow < 0 ? region : region.slice(0, scan.firstRow)
  // Written back into the scan because the later steps read the labels from there, among them the
  // comparison with a review's options.
  scan.options = finishOptions(scan.options, agent, isCodexQuestion, preview !== null, above)
  const hasNoNumbers = scan.options.length === 0 && ENTER_TO_CONFIRM.test(text)
  const menu = hasNoNumbers ? readConfirmMenu(underBox.map(cleanRow)) : null
  if (menu === 'unsure') return null

  const title = dialog && panelTitle(dialog)
  const question =
    title === null
      ? findQuestion(above, scan, agent, menu)
      : { text: title, firstRow: 1, lastRow: 1, reviewHeading: -1, isCodexApproval: false }
  if (!isMarked && question.reviewHeading < 0) return null
  // A marker let the region through, yet no row above the options asks anything, as when the
  // marker stands below them. The first marked row then serves as the question.
  if (question.text === '' && question.lastRow < 0 && !menu) {
    question.text = region.find(row => MENU_MARKERS.test(row))?.trim() ?? ''
  }

  const isReview = !menu && REVIEW_QUESTION.test(question.text)
  const options = menu?.options ?? scan.options
  const isPlan =
    !menu &&
    agent === 'claude' &&
    (PLAN_QUESTION.test(question.text) ||
      (SHORT_PLAN_QUESTION.test(question.text) && options.some(({ label }) => PLAN_CUSTOM.test(label))))
  // Changes the option objects themselves, so the card carries the flag too.
  if (isPlan) for (const option of options) if (PLAN_CUSTOM.test(option.label)) option.custom = true

  // Without options nothing marks where a menu ended, so there is no tail to judge.
  const tail = scan.options.length === 0 ? [] : below
  if (isReview && !endsReview(region, scan, tail)) return null
  if (isPlan && tail.length > 0 && !(tail.length <= 3 && PLAN_FOOTER.test(tail[0]!))) return null
  // A panel with a title is judged by how it ends, another dialog by what follows its last option.
  // This dismisses Claude's dialogs alone; for Codex, isCodexAnswerable looks at the hints below,
  // and failing there leaves a card that can't be answered.
  const isLast = title === null ? menuIsLast(region, scan.lastRow, menu !== null) : endsInKeyHints(region)
  if (agent === 'claude' && !isLast) return null

  const progressRow = isCodexQuestion ? above.findLastIndex(row => CODEX_ASK_PROGRESS.test(row.trim())) : -1
  const edge = dialog ? 0 : findEdge(above, question.firstRow)
  const begins = [question.firstRow, scan.firstRow, progressRow].filter(row => row >= 0)
  // Where the dialog begins, for the busy check below. With no edge, a question at row 5 and
  // options from row 7, it is row 5. Busy rows higher up belong to earlier output and don't count.
  // If nothing tells a beginning, the slice is empty and the check passes.
  const top = menu ? 0 : edge >= 0 ? edge : begins.length > 0 ? Math.min(...begins) : region.length
  if (region.slice(top).some(isBusyRow)) return null

  // The first case that fits wins, so the order matters: the cases near the end rely on there
  // being no title, ruled dialog or cut.
  const context = () => {
    if (isCodexQuestion) return progressOf(above[progressRow])
    if (menu) return menu.context
    if (isReview) return reviewAnswers(above, question)
    if (isPlan) return planLines(above, question.firstRow)
    if (question.isCodexApproval)
      return filledRows(above.slice(question.lastRow + 1)).slice(0, CONTEXT_MAX_LINES)
    if (title !== null) return scan.options.length === 0 ? [] : explanation(above.slice(question.lastRow + 1))
    if (dialog) return question.lastRow > 0 ? explanation(above.slice(1, question.firstRow)) : []
    if (isCut) return [CUT_OFF, ...explanation(above.slice(0, question.firstRow))]
    // Right below a box, all rows are the dialog's own.
    const hasEdge = edge >= 0 || underBox !== screen
    if (question.lastRow <= 0) return []
    if (hasEdge) return explanation(above.slice(edge + 1, question.firstRow))
    // Nothing marks where the explanation starts, so Claude's card gets everything above the
    // question, led by CUT_OFF to show that it may be incomplete. Codex gets no context here.
    return agent === 'claude' && edge < 0 ? [CUT_OFF, ...explanation(above.slice(0, question.firstRow))] : []
  }
  const isOpened = title !== null
  const kind = isReview ? 'review' : isPlan ? 'plan' : isOpened ? 'menu' : kindOf(text, options)
  // Answers to a request have no descriptions: what stands below one is its own second row.
  const answers = kind === 'permission' && agent === 'claude' ? options.map(withWholeLabel) : options
  const steps = readSteps(above, question.lastRow)
  const prompt = {
    agent,
    kind,
    question: cutQuestion(question.text),
    context: context(),
    options: answers,
    multi: answers.some(({ checked, label }) => checked !== undefined || CHECKBOX.test(label)),
    ...(scan.submitRow && { submitRow: scan.submitRow }),
    ...(steps.length > 0 && { steps }),
    ...(preview && preview.length > 0 && { preview }),
  } satisfies Partial<AgentPrompt>
  const answerable =
    agent === 'claude'
      ? isClaudeAnswerable(prompt)
      : isCodexAnswerable(prompt, joinRows(tail), isCodexQuestion, question.isCodexApproval)
  const labels = answers.map(({ label }) => label)
  // The highlight, ticked state, steps and preview are not signed, so a card keeps its signature
  // while just those change. A change in wording, context or order of the labels gives a new one.
  const signature = sign([agent, kind, prompt.question, prompt.context, labels])
  return { ...prompt, answerable, signature }
}

function finishOptions(
  options: PromptOption[],
  agent: Agent,
  isCodexQuestion: boolean,
  hasPreview: boolean,
  above: readonly string[],
): PromptOption[] {
  const whole = hasPreview ? options.map(withWholeLabel) : options
  if (agent === 'claude') return whole
  if (isCodexQuestion) return whole.map(codexQuestionOption)
  // Joined without a space, so a word broken across rows is whole again: "--for" and "ce" become
  // "--force".
  const asked = above.map(row => row.trim()).join('')
  return whole.map(option => codexApprovalOption(option, asked))
}

function findQuestion(
  above: readonly string[],
  { options }: OptionScan,
  agent: Agent,
  menu: ConfirmMenu | null,
): Question {
  const rows = above.map(row => row.trim())
  const approval = agent === 'codex' ? rows.findLastIndex(row => CODEX_APPROVAL.test(row)) : -1
  // The approval may wrap: with its start at row 4, the first row from 4 to 7 that ends in a
  // question mark closes it. Without one this is -1, and the dialog isn't treated as an approval.
  const approvalEnd =
    approval < 0
      ? -1
      : rows.findIndex((row, index) => index >= approval && index <= approval + 3 && row.endsWith('?'))
  const asksThroughHeader = agent === 'claude' && !menu && rows.length > 0
  const header = asksThroughHeader ? rowUnderHeader(rows) : -1
  const reviewHeading = agent === 'claude' && !menu ? findReviewHeading(rows, options) : -1
  const asksItself = agent === 'codex' && approvalEnd < 0
  const progress = asksItself ? rows.findLastIndex(row => CODEX_ASK_PROGRESS.test(row)) : -1

  // Candidates in order of trust, not of position: the first that exists wins, even if a later one
  // lies nearer the options. Under a header or progress row the question runs down to the last row
  // above the options.
  const lastRow = [
    reviewHeading,
    approvalEnd,
    header < 0 && progress < 0 ? -1 : rows.length - 1,
    rows.findLastIndex(row => ENDS_ASKING.test(row)),
    rows.findLastIndex(row => MENU_MARKERS.test(row)),
  ].find(row => row >= 0)
  const found = { reviewHeading, isCodexApproval: approvalEnd >= 0 }
  if (lastRow === undefined) return { ...found, text: menu?.question ?? '', firstRow: -1, lastRow: -1 }

  let firstRow = ENDS_ASKING.test(rows[lastRow]!) ? startOfQuestion(above, lastRow) : lastRow
  if (header >= 0 && reviewHeading < 0) firstRow = header
  else if (progress >= 0 && progress < lastRow) firstRow = progress + 1
  else if (approvalEnd > approval) firstRow = approval
  const from = (first: number) => joinRows(rows.slice(first, lastRow + 1))
  // A plan question may be wrapped, so rows are added upwards until the joined text matches. With
  // the last row at 9, it tries from 8, 7 and 6, and stops at the first match; without one, the
  // first row stays as it was.
  for (let more = 1; more < QUESTION_WRAP_ROWS && !PLAN_QUESTION.test(from(firstRow)); more++) {
    const first = lastRow - more
    if (first >= 0 && PLAN_QUESTION.test(from(first))) firstRow = first
  }
  const text = reviewHeading >= 0 ? SUBMIT_QUESTION : from(firstRow)
  return { ...found, text: menu?.question ?? text, firstRow, lastRow }
}

/** Where Claude Code's question begins, below a heading with a box or below the tabs of several questions. */
function rowUnderHeader(rows: readonly string[]): number {
  // The last header counts, as earlier ones may be history. More than 8 rows below it are too many
  // for a question, and review and plan questions are left to their own patterns.
  const header = rows.findLastIndex(row => TAB_BAR.test(row) || QUESTION_HEADER.test(row))
  const under = header < 0 ? [] : rows.slice(header + 1)
  const isQuestion =
    under.length > 0 &&
    under.length <= 2 * QUESTION_WRAP_ROWS &&
    !under.some(row => REVIEW_QUESTION.test(row) || PLAN_QUESTION.test(row))
  return isQuestion ? header + 1 : -1
}

/** The heading over the answers to several questions, when the question below it has left the screen. */
function findReviewHeading(rows: readonly string[], options: readonly PromptOption[]): number {
  // The options must be exactly those of a review, and its question must be absent; if it is
  // there, the ordinary search finds it.
  if (!isReviewMenu(options) || rows.some(row => REVIEW_QUESTION.test(row))) return -1
  const tabs = rows.findLastIndex(row => TAB_BAR.test(row))
  if (tabs >= 0 && rows.slice(tabs + 1).some(row => SHORT_ANSWER.test(row))) return tabs
  const heading = rows.findLastIndex(row => REVIEW_HEADING.test(row))
  const answers = rows.slice(heading + 1, heading + 5)
  return heading >= 0 && answers.some(row => /^[\s│]*●\s/.test(row)) ? heading : -1
}

function isReviewMenu(options: readonly PromptOption[]): boolean {
  return options.map(({ label }) => label).join('\n') === REVIEW_OPTIONS.join('\n')
}

function endsReview(region: readonly string[], { options, lastRow }: OptionScan, tail: readonly string[]) {
  if (!isReviewMenu(options)) return false
  return tail.length === 0 || (FOOTER.test(tail[0]!) && menuIsLast(region, lastRow))
}

/** The nearest row above the question that no longer explains it. */
function findEdge(above: readonly string[], firstRow: number): number {
  // With the question at row 20, rows 8 to 19 are searched. An older edge further up is ignored,
  // and a question at -1 has none.
  const lowest = firstRow - 2 * CONTEXT_MAX_LINES
  return above.findLastIndex((row, index) => {
    const text = row.trim()
    return index < firstRow && index >= lowest && (INPUT_BOX_RULE.test(text) || SAID_BEFORE.test(text))
  })
}

const filledRows = (rows: readonly string[]) => rows.map(row => row.trim()).filter(row => row !== '')

/** What a question is about, all of it: nobody should allow what they haven't seen. */
function explanation(rows: readonly string[]): string[] {
  const [heading = '', ...more] = rows.filter(row => {
    const text = row.trim()
    // Lines within a command are set in.
    return text !== '' && !SEPARATOR.test(row) && !IS_NO_EXPLANATION.some(pattern => pattern.test(text))
  })
  // The smallest indent is taken off the rows below the heading, so their relative indent
  // survives: rows set in by 2 and 4 come out at 0 and 2.
  const indent = Math.min(...more.map(row => row.search(/\S/)))
  const first = heading
    .trim()
    .replace(/^Ask · /, '')
    .replace(OF_SEVERAL, ' · $1')
  return [...(first ? [first] : []), ...more.map(row => row.slice(indent))].slice(0, CONTEXT_MAX_ROWS)
}

function progressOf(row = ''): string[] {
  const [, number, total] = CODEX_ASK_PROGRESS.exec(row.trim()) ?? []
  // A single question needs no progress line, so "1 of 1" gives nothing, while 2 of 3 gives
  // "Question 2 of 3".
  return total === undefined || total === '1' ? [] : [`Question ${number} of ${total}`]
}

function reviewAnswers(above: readonly string[], { reviewHeading, lastRow }: Question): string[] {
  const rows = above.slice(0, reviewHeading >= 0 ? above.length : Math.max(0, lastRow)).map(row => row.trim())
  const top = rows.findLastIndex(row => TAB_BAR.test(row) || INPUT_BOX_RULE.test(row))
  const answers: string[] = []
  // A row that begins no answer continues the one before it: "● Which size?" followed by "→ Large"
  // becomes "Which size? → Large". Rows before the first answer are skipped.
  for (const row of rows.slice(top + 1)) {
    const begun = /^●\s+(.*)$/.exec(row) ?? SHORT_ANSWER.exec(row)
    if (begun) answers.push(collapseSpaces(begun[1]!))
    else if (answers.length > 0 && row !== '') answers[answers.length - 1] += ` ${row.replace(/^→\s+/, '→ ')}`
  }
  return answers.slice(0, REVIEW_MAX_LINES)
}

function planLines(above: readonly string[], firstRow: number): string[] {
  const rows = above.slice(0, Math.max(0, firstRow)).map(row => row.trim())
  // Rules right above the question have to go first. Otherwise the search for the top would stop
  // at them and leave an empty plan.
  while (INPUT_BOX_RULE.test(rows.at(-1) ?? '')) rows.pop()
  const top = rows.findLastIndex(
    row => PLAN_HEADING.test(row) || INPUT_BOX_RULE.test(row) || /^[⏺●❯]/.test(row),
  )
  return planText(rows.slice(top + 1)).slice(0, PLAN_MAX_LINES)
}

/** Claude Code may show one page of it, with an arrow where it goes on. */
function planText(rows: readonly string[]): string[] {
  const text = rows.filter(
    row => row !== '' && !DIVIDER.test(row) && !SEPARATOR.test(row) && !PLAN_INTRODUCTION.test(row),
  )
  const goesOn = PAGE_END.test(text.at(-1) ?? '')
  return goesOn ? [...text.slice(0, -1), text.at(-1)!.replace(PAGE_END, ''), CUT_OFF] : text
}

/** The whole plan that a question is about, from the terminal's history; null when its beginning is gone from there. */
export function readWholePlan(history: readonly string[]): string[] | null {
  const rows = history.map(row => cleanRow(row).trim())
  const top = rows.findLastIndex(row => PLAN_HEADING.test(row))
  const below = rows.slice(top + 1)
  // If no question follows the heading, this is -1 and the result is null. Further starts within
  // the 4 rows from here count as the same question; one after that means that the heading is too
  // old.
  const end = below.findIndex(row => PLAN_QUESTION_START.test(row))
  // Otherwise the heading is that of an earlier plan.
  const isOfThisOne = !below.slice(end + QUESTION_WRAP_ROWS).some(row => PLAN_QUESTION_START.test(row))
  return top >= 0 && end >= 0 && isOfThisOne ? planText(below.slice(0, end)) : null
}

/** The tabs of a question in several steps, which stand above it. */
function readSteps(above: readonly string[], questionRow: number): PromptStep[] {
  const rows = (questionRow < 0 ? above : above.slice(0, questionRow)).map(row => row.trim())
  const bar = rows.findLastIndex(row => INPUT_BOX_RULE.test(row) || TAB_BAR.test(row))
  // A rule nearer to the question than the tabs cuts them off from it, so there are no steps.
  if (bar < 0 || !TAB_BAR.test(rows[bar]!)) return []
  const tabs = rows[bar]!.replace(/^←\s*/, '')
    .replace(/\s*→\s*$/, '')
    .split(/\s{2,}/)
    .filter(tab => tab !== '')
  // In this form the tick follows the label and the last tab submits: "Ask  Colour ✔  Size
  // Submit" gives Colour as answered, Size as open and Submit as the submitting step.
  if (tabs[0] === 'Ask') {
    return tabs.slice(1).map((tab, index, { length }) => {
      const label = tab.replace(/\s*✔$/, '')
      return { label, answered: label !== tab, ...(index === length - 1 && { submit: true as const }) }
    })
  }
  // Here the mark is the first character: ☒ or ☑ means answered, ✔ the submitting tab, and another
  // mark an open question.
  return tabs.map(tab => {
    const label = tab.slice(1).trim()
    return tab[0] === '✔' ? { label, answered: false, submit: true } : { label, answered: /^[☒☑]/.test(tab) }
  })
}

/**
 * The order decides when several phrases are on the screen: trust goes before question, and
 * question before permission. An option for one's own text makes it a question even without the
 * key hint.
 */
function kindOf(text: string, options: readonly PromptOption[]): AgentPrompt['kind'] {
  const words = [text, ...options.map(({ label }) => label)].join('\n')
  if (/trust this (?:folder|repository)|Do you trust the contents of this directory/i.test(words))
    return 'trust'
  if (options.some(({ custom }) => custom) || /Enter to select/i.test(words)) return 'question'
  return /Do you want to|Would you like to|Tab to amend/i.test(words) ? 'permission' : 'menu'
}

type Card = Pick<AgentPrompt, 'question' | 'kind' | 'options' | 'multi' | 'submitRow'>

/**
 * The highlight must be visible on an option or, with checkboxes, on the submit row. Checkboxes
 * also need a known submit row, and a login question is refused outright.
 */
function isClaudeAnswerable({ question, options, multi, submitRow }: Card): boolean {
  if (LOGIN_QUESTION.test(question)) return false
  const isOnOption = options.some(({ selected }) => selected)
  if (!multi) return isOnOption
  // Nobody knows whether a box is ticked that isn't shown.
  const hidesBoxes = options.some(({ label }) => label === CUT_OFF)
  return !hidesBoxes && submitRow !== undefined && (isOnOption || submitRow.selected)
}

function isCodexAnswerable(
  { kind, options }: Card,
  below: string,
  isQuestion: boolean,
  isApproval: boolean,
): boolean {
  // A question must end with the option for one's own text and show its key hint below; anything
  // else has to be a recognised approval with its own hint.
  if (!options.some(({ selected }) => selected)) return false
  if (isQuestion) return options.at(-1)?.custom === true && CODEX_ASK_HINT.test(below)
  return kind === 'permission' && isApproval && CODEX_HINT.test(below)
}
