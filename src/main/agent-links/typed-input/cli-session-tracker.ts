import type { CommandRewrite, DetectedCliSession } from '../../../shared/agent-links'
import { nameOf } from '../../../shared/commands/agent-command'
import { lastCommandWords } from '../../../shared/commands/shell-lexer'
import { isInteractiveCodex, parseCodexResumePosition } from '../../agent-programs/codex/arguments'
import { splitWords } from '../../agent-programs/processes/process-table'
import { startsClaude } from '../started-command'
import { DEFAULT_CLI_TOOLS } from './cli-tools'
import { newConversationId, type UsedCommand, withoutId } from './given-ids'
import { PendingInput } from './pending-input'
import { ProtocolReplyFilter } from './protocol-reply-filter'
import { TypedLine } from './typed-line'

const ERASE_LINE = '\x15'
const ERASE_CHARACTER = '\x7f'
/** It also ends a search in the shell's history. */
const GO_TO_END = '\x05'

/** People type some lines for other programs between a command and the agent that it starts. */
const MOST_ENTERED = 20

type Write = (data: string) => void

interface CliSessionTrackerDependencies {
  /** The command that an Enter is about to run: see `commandAtPrompt`. */
  commandAtPrompt?(terminalId: string, typed: string, end: string, prompt: string): string | null
  /** What stands before the cursor. */
  beforeCursor?(terminalId: string): string
  /** As `usedCommand`. */
  usedCommand?(terminalId: string): UsedCommand | null
  /** Whether a shell reads this typed line as a command. Asked only for a line that starts an agent. */
  isAtPrompt(terminalId: string, line: string): Promise<boolean>
}

interface TerminalInput {
  replies: ProtocolReplyFilter
  pending: PendingInput
  line: TypedLine
  hasReceived: boolean
  /** What stood before the cursor when the first key of a line was pressed. */
  prompt: string
  /** The last commands with their times, empty where they can't be told. */
  entered: { command: string; at: number }[]
  /** What came since an Enter that still waits, in order. */
  held: string[] | null
}

/** A line of single keys that Enter ended. */
interface SubmittedLine {
  text: string
  /** It is certainly what the shell shows. */
  exact: boolean
  enter: string
}

/**
 * Watches what is typed into every terminal. A Claude Code start gets a conversation id of ours; starts and
 * resumes of Codex, which picks its own, are reported so that its conversation can be looked for.
 */
export class CLISessionTracker {
  onSessionDetected: (session: DetectedCliSession) => void = () => {}
  onCodexStarted: (terminalId: string, command: string) => void = () => {}
  /** A candidate only: whether that Codex really runs is for the receiver to check. */
  onCodexResumed: (terminalId: string, conversationId: string, baseCommand: string) => void = () => {}

  private aliases: ReadonlyMap<string, string> = new Map()
  private readonly terminals = new Map<string, TerminalInput>()

  constructor(private readonly dependencies: CliSessionTrackerDependencies) {}

  setAliases(aliases: ReadonlyMap<string, string>): void {
    this.aliases = aliases
  }

  readonly resolveAlias = (name: string): string | undefined => this.aliases.get(name)

  /**
   * Sees a chunk of input before the terminal gets it. True means that it is written from here through `write`, now or
   * soon, and must not be passed on; otherwise it goes on unchanged.
   */
  processInput(terminalId: string, data: string, write: Write): boolean {
    const terminal = this.terminalOf(terminalId)
    if (terminal.held) {
      terminal.held.push(data)
      return true
    }
    const hadHalfReply = terminal.replies.halfRead
    const input = terminal.replies.feed(data)
    if (input === '') return false
    terminal.hasReceived = true

    const hadText = terminal.pending.text !== '' || terminal.pending.uncertain
    if (!hadText) terminal.prompt = this.dependencies.beforeCursor?.(terminalId) ?? ''
    for (const line of terminal.pending.observe(input)) {
      if (line !== '' || hadText) this.noteEntered(terminalId, line)
      this.reportCodexResume(terminalId, line)
    }

    const isEnter = (input === '\r' || input === '\n') && !terminal.pending.pasting
    if (isEnter && (hadHalfReply || input !== data)) {
      // Enter right after Escape is a key of its own, which may add a line instead of submitting one.
      terminal.line.loseTrack()
      return false
    }
    const { text, exact } = terminal.line
    terminal.line.observe(input, terminal.pending.pasting)
    return isEnter && this.submit(terminalId, { text: text.trim(), exact, enter: input }, write)
  }

  /** Gives a start command of ours, such as a template's, its conversation id. */
  rewriteCommand(command: string): CommandRewrite | null {
    const baseCommand = command.trim()
    const tool = this.toolStartedBy(baseCommand)
    if (!tool) return null
    const cliSessionId = newConversationId()
    return {
      command: `${baseCommand} ${tool.sessionFlag} ${cliSessionId}`,
      cliSessionId,
      cliToolName: tool.name,
      baseCommand,
    }
  }

  isCodexStart(line: string): boolean {
    const command = this.lastCommand(line)
    return command !== null && isInteractiveCodex(command.words)
  }

  codexResume(line: string): { id: string; baseCommand: string } | null {
    const command = this.lastCommand(line)
    const position = command && parseCodexResumePosition(command.words)
    if (!position) return null
    const resumeIndex = position.resumeIndex - command.aliasWords + 1
    // The resume part stands inside the alias and cannot be taken out.
    if (resumeIndex < 0) return null
    const words = command.raw.toSpliced(resumeIndex, 2)
    return { id: position.id, baseCommand: line.slice(0, command.start) + words.join(' ') }
  }

  getPendingInput(terminalId: string): { text: string; uncertain: boolean } {
    const terminal = this.terminals.get(terminalId)
    if (!terminal) return { text: '', uncertain: false }
    const { pending, replies, held } = terminal
    return { text: pending.text, uncertain: pending.uncertain || replies.halfRead || held !== null }
  }

  /**
   * The last command that was entered before a time: a script that starts an agent shows nowhere else. Empty when it can't be
   * told, and null when there was none.
   */
  readonly enteredBefore = (terminalId: string, time: number): string | null =>
    this.terminals.get(terminalId)?.entered.findLast(({ at }) => at <= time)?.command ?? null

  hasReceivedInput(terminalId: string): boolean {
    return this.terminals.get(terminalId)?.hasReceived ?? false
  }

  cleanup(terminalId: string): void {
    this.terminals.delete(terminalId)
  }

  private noteEntered(terminalId: string, typed: string): void {
    const terminal = this.terminalOf(terminalId)
    const { pending, prompt } = terminal
    const end = pending.submittedEnd
    const command =
      this.dependencies.commandAtPrompt?.(terminalId, typed, end, prompt) ??
      // It may be typed ahead of the prompt, behind the key that leaves a pager.
      (startsClaude(end.replace(/^q/, ''), this.resolveAlias) ? '' : null)
    if (command !== null)
      terminal.entered = [...terminal.entered, { command, at: Date.now() }].slice(-MOST_ENTERED)
  }

  private terminalOf(terminalId: string): TerminalInput {
    let terminal = this.terminals.get(terminalId)
    if (!terminal) {
      terminal = {
        replies: new ProtocolReplyFilter(),
        pending: new PendingInput(),
        line: new TypedLine(),
        hasReceived: false,
        prompt: '',
        entered: [],
        held: null,
      }
      this.terminals.set(terminalId, terminal)
    }
    return terminal
  }

  /** Holds the Enter of a line that starts an agent, and all that follows, until it is known who reads the line. */
  private submit(terminalId: string, line: SubmittedLine, write: Write): boolean {
    const rewrite = line.exact ? this.rewriteCommand(line.text) : null
    const used = rewrite ? null : this.dependencies.usedCommand?.(terminalId)
    if (used) {
      void this.hold(terminalId, write, type => this.renew(terminalId, used, line.enter, type)).then(id => {
        const baseCommand = withoutId(used)
        // Of a line that was searched for, or with an unusual prompt, not all may be known. Then the agent itself tells.
        const tool = this.toolStartedBy(baseCommand)
        if (id && tool)
          this.onSessionDetected({ terminalId, cliToolName: tool.name, cliSessionId: id, baseCommand })
      })
      return true
    }
    if (!rewrite && !this.isCodexStart(line.text)) return false
    void this.hold(terminalId, write, async type => {
      const isCommand = await this.isCommand(terminalId, line.text)
      if (isCommand && rewrite) {
        type(ERASE_LINE)
        type(`${rewrite.command}\r`)
      } else {
        type(line.enter)
      }
      return isCommand
    }).then(isCommand => {
      if (isCommand) this.reportStart(terminalId, line.text, rewrite)
    })
    return true
  }

  /** Runs a command from the shell's history with a new id, and answers that; null when the line had to stay as it was. */
  private async renew(
    terminalId: string,
    used: UsedCommand,
    enter: string,
    type: Write,
  ): Promise<string | null> {
    if (used.isSearched) type(GO_TO_END)
    let id: string | null = null
    if (await this.isCommand(terminalId, used.text)) {
      type(ERASE_CHARACTER.repeat(used.id.length))
      // Some editors erase nothing that was there before.
      const isErased = await this.isCommand(terminalId, used.text.slice(0, -used.id.length).trimEnd())
      if (isErased) id = newConversationId()
    }
    type((id ?? '') + enter)
    return id
  }

  /** Types something, and then what came meanwhile. Answers null when the terminal has gone. */
  private async hold<Result>(
    terminalId: string,
    write: Write,
    work: (type: Write) => Promise<Result>,
  ): Promise<Result | null> {
    const terminal = this.terminalOf(terminalId)
    const held: string[] = []
    terminal.held = held
    const isThere = () => this.terminals.get(terminalId) === terminal
    const result = await work(data => {
      if (isThere()) write(data)
    })
    if (!isThere()) return null
    terminal.held = null
    for (const data of held) if (!this.processInput(terminalId, data, write)) write(data)
    return result
  }

  /** The same words typed into an editor, an agent or a login prompt are no command. */
  private async isCommand(terminalId: string, line: string): Promise<boolean> {
    try {
      return await this.dependencies.isAtPrompt(terminalId, line)
    } catch (error) {
      console.error('[cli-session] could not tell who reads the line:', error)
      return false
    }
  }

  private reportStart(terminalId: string, line: string, rewrite: CommandRewrite | null): void {
    if (!rewrite) {
      this.onCodexStarted(terminalId, line)
      return
    }
    const { cliToolName, cliSessionId, baseCommand } = rewrite
    this.onSessionDetected({ terminalId, cliToolName, cliSessionId, baseCommand })
  }

  private reportCodexResume(terminalId: string, line: string): void {
    const resume = this.codexResume(line)
    if (resume) this.onCodexResumed(terminalId, resume.id, resume.baseCommand)
  }

  private toolStartedBy(line: string) {
    const command = this.lastCommand(line)
    if (!command) return null
    const [program = '', ...args] = command.words
    const tool = DEFAULT_CLI_TOOLS.find(({ commands }) => commands.includes(nameOf(program)))
    if (!tool || tool.nonInteractiveSubcommands.includes(args[0] ?? '')) return null
    if (args.some(word => tool.skipIfFlags.includes(word.replace(/=.*$/s, '')))) return null
    // After these a flag that is added at the end would be read as text.
    if (args.includes('--') || command.raw.some(word => word.startsWith('#'))) return null
    return tool
  }

  /** The words of the line's last command, its program's alias expanded into `aliasWords` words. */
  private lastCommand(line: string) {
    const command = lastCommandWords(line)
    if (!command) return null
    const [program, ...args] = command.words.map(word => word.text)
    const alias = this.aliases.get(nameOf(program!))
    const expansion = alias === undefined ? [program!] : splitWords(alias)
    return {
      words: [...expansion, ...args],
      aliasWords: expansion.length,
      raw: command.words.map(word => word.raw),
      start: command.start,
    }
  }
}
