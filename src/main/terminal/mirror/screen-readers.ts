import type { AgentKind } from '../../../shared/agents'
import { drawnAgent } from '../../agent-programs/drawn-agent'
import { AGENT_PROGRAMS } from '../../agent-programs/programs'
import { screenShowsBusy } from '../../agent-programs/screen/busy'
import { type InputBoxReading, linesUnderInputBox } from '../../agent-programs/screen/input-box'
import { openedTitle } from '../../agent-programs/screen/opened'
import { previewLines } from '../../agent-programs/screen/preview-lines'
import { questionRegion, showsQuestion } from '../../agent-programs/screen/question'
import { joinWrapped, screenRows, tailLines, tailRows } from '../../agent-programs/screen/rows'
import { readScreenStatus, type ScreenStatus } from '../../agent-programs/screen/screen-status'
import { withoutSideColumn } from '../../agent-programs/screen/side-column'
import { type ScreenSummary, screenSummary } from '../../agent-programs/screen/summary'
import type { TerminalScreen } from '../../agent-programs/screen/terminal-screen'
import { showsContinuationPrompt, standsAtPrompt } from '../../agent-programs/shells/prompt'

/**
 * Reads the screens of terminals by id. Each operation sees what the terminal has taken in so far: whoever needs
 * the newest output waits for that first. An id without a screen reads as an empty one.
 */
export abstract class ScreenReaders {
  protected abstract screenOf(id: string): TerminalScreen | undefined

  /** The window title that the program set last. */
  title(_id: string): string | undefined {
    return undefined
  }

  /** Whether the program there has had its cursor in an agent's input box. */
  isCursorTelling(_id: string): boolean {
    return false
  }

  /** The rows shown, right-trimmed, without the blank ones at the end. */
  screen(id: string): string[] {
    return this.read(id, screenRows, [])
  }

  /** The last rows of history and screen. */
  tail(id: string, count: number): string[] {
    return this.read(id, screen => tailRows(screen, count), [])
  }

  /** The last lines of history and screen, soft-wrapped rows joined. */
  logicalTail(id: string, count: number): string[] {
    return this.read(id, screen => tailLines(screen, count), [])
  }

  summary(id: string): ScreenSummary {
    const reader = (screen: TerminalScreen) => screenSummary(joinWrapped(screen.shown()))
    return this.readAgent(id, reader, { text: '', isRecap: false })
  }

  /** The last lines that tell what the terminal is doing. */
  preview(id: string, count: number): string[] {
    return this.readAgent(id, screen => previewLines(joinWrapped(screen.shown()), count), [])
  }

  hasContinuationPrompt(id: string): boolean {
    return this.read(id, showsContinuationPrompt, false)
  }

  /** As `standsAtPrompt`. */
  hasAtPrompt(id: string, line: string, editing: boolean | null): boolean | null {
    return this.read(id, screen => standsAtPrompt(screen, line, editing), null)
  }

  /** An agent's input box; null when it draws none. */
  inputBox(id: string, agent: AgentKind = 'claude'): InputBoxReading | null {
    return this.readAgent(id, AGENT_PROGRAMS[agent].readBox, null)
  }

  /** What may be messages to an agent on its screen, the latest one last. */
  messages(id: string, agent: AgentKind): string[] {
    return this.readAgent(id, screen => AGENT_PROGRAMS[agent].readMessages?.(screen) ?? [], [])
  }

  /** As `AgentProgram.hasCursorInBox`. */
  hasCursorInBox(id: string, agent: AgentKind): boolean | null {
    const reader = (screen: TerminalScreen) =>
      AGENT_PROGRAMS[agent].hasCursorInBox(screen, this.isCursorTelling(id))
    return this.read(id, reader, null)
  }

  /** As `AgentProgram.queueKey`. */
  queueKey(id: string, agent: AgentKind): string | null | undefined {
    const { queueKey } = AGENT_PROGRAMS[agent]
    return queueKey ? this.read(id, screen => queueKey(screen, this.title(id)), undefined) : null
  }

  /** As `AgentProgram.keysBeforeEnter`. */
  keysBeforeEnter(id: string, agent: AgentKind, queues: boolean): readonly string[] {
    return this.readAgent(id, screen => AGENT_PROGRAMS[agent].keysBeforeEnter?.(screen, queues) ?? [], [])
  }

  /** As `openedTitle`. Dialogs stand over a side column, too. */
  openedTitle(id: string, agent: AgentKind): string | null {
    return openedTitle(this.screen(id), agent)
  }

  /** As `drawnAgent`. */
  drawnAgent(id: string, known: AgentKind | null): AgentKind | null {
    return this.readAgent(id, screen => drawnAgent(screen, known), null)
  }

  /** The line in which the cursor stands. */
  inputLine(id: string): { before: string; after: string } {
    const reading = (screen: TerminalScreen) => ({
      before: screen.textBeforeCursor(),
      after: screen.textFromCursor(),
    })
    return this.read(id, reading, { before: '', after: '' })
  }

  /** All that the screen shows up to the cursor, its rows joined. */
  textUpToCursor(id: string): string {
    const reading = (screen: TerminalScreen) => {
      const rows = screen.shown().slice(0, screen.cursorRow() + 1)
      const last = rows.pop()?.text(0, screen.cursorColumn()) ?? ''
      return rows.map(row => row.text()).join('') + last
    }
    return this.read(id, reading, '')
  }

  showsBusy(id: string): boolean {
    return screenShowsBusy(this.agentRows(id))
  }

  /**
   * The rows in which an agent may ask something. None while Claude Code's input box has the cursor: what stands below that is the
   * person's own status line, with any words.
   */
  askingRows(id: string): string[] {
    return this.hasCursorInBox(id, 'claude') ? [] : this.screen(id)
  }

  /** As `asksQuestion`, but also while the agent seems to work: it guards typing, where an Enter would choose an option. */
  showsAwaitingInput(id: string): boolean {
    const asks = showsQuestion(questionRegion(linesUnderInputBox(this.agentRows(id))))
    return asks && this.askingRows(id).length > 0
  }

  /** The strict test, for what is shown to people. */
  screenStatus(id: string): ScreenStatus {
    const status = readScreenStatus(this.agentRows(id))
    const asks = status.question !== null && this.askingRows(id).length > 0
    return asks ? status : { ...status, question: null }
  }

  asksQuestion(id: string): boolean {
    return this.screenStatus(id).question !== null
  }

  private agentRows(id: string): string[] {
    return this.readAgent(id, screenRows, [])
  }

  /** For what tells of an agent, without what stands beside that. */
  private readAgent<Reading>(
    id: string,
    reader: (screen: TerminalScreen) => Reading,
    without: Reading,
  ): Reading {
    return this.read(id, screen => reader(withoutSideColumn(screen)), without)
  }

  private read<Reading>(id: string, reader: (screen: TerminalScreen) => Reading, without: Reading): Reading {
    const screen = this.screenOf(id)
    return screen ? reader(screen) : without
  }
}
