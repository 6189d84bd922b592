export type Tool = 'cc' | 'codex' | 'gemini' | 'generic'

/** What a tool prints when it starts and when it ends. "generic" stands for nothing known. */
export const TOOLS: Readonly<Record<Tool, { start: readonly RegExp[]; end: readonly RegExp[] }>> = {
  cc: {
    start: [/Claude Code v\d/i, /Welcome to Claude Code/i, /^claude\s*$/m, /^cc\s*$/m],
    end: [/Bye!/i, /^>\s*exit\s*$/m],
  },
  codex: { start: [/^codex\s*$/m, /OpenAI Codex/i], end: [/Goodbye/i] },
  gemini: { start: [/^gemini\s/m, /Welcome to Gemini/i], end: [] },
  generic: { start: [], end: [] },
}

/** Claude Code is there and draws. */
const CLAUDE_CODE_ACTIVITY =
  /(?:Think|Knead|Percolat|Discombobulat|Spelunk|Churn|Suss)ing…|bypass permissions|Enter to select|Tab\/Arrow keys|esc to interrupt|ctrl\+o to show thinking|Claude Code v\d/

const BUFFER_LENGTH = 4000
/** No agent prints more at once. Of a flood, only the end is read. */
const LONGEST_CHUNK = 64 * 1024
const TOOL_TIMEOUT_MS = 10 * 60_000
const POLL_INTERVAL_MS = 500

export interface PollReading {
  status: 'running' | 'ready' | 'idle'
  isClaudeCode: boolean
}

/** Tells from what a terminal prints which agent runs in it, and whether Claude Code is still drawing. */
export class TerminalPatternMatcher {
  private currentTool: Tool = 'generic'
  private buffer = ''
  private lastToolActivity = Date.now()
  private lastBufferHash = ''

  processWithStatus(chunk: string): void {
    const plain = withoutControlSequences(chunk.slice(-LONGEST_CHUNK))
    if (/\S/.test(plain)) this.buffer = (this.buffer + plain.slice(-BUFFER_LENGTH)).slice(-BUFFER_LENGTH)
    this.detectTool(plain)
  }

  /** "running" when the terminal printed something since the last poll. */
  pollStatus(): PollReading {
    if (this.currentTool !== 'cc') return { status: 'idle', isClaudeCode: false }
    const hash = hashBuffer(this.buffer)
    const status = hash === this.lastBufferHash ? 'ready' : 'running'
    this.lastBufferHash = hash
    return { status, isClaudeCode: true }
  }

  /** What was printed so far counts as seen. */
  syncHash(): void {
    this.lastBufferHash = hashBuffer(this.buffer)
  }

  getPollInterval(): number {
    return POLL_INTERVAL_MS
  }

  private detectTool(text: string): void {
    const now = Date.now()
    if (this.currentTool === 'cc' && CLAUDE_CODE_ACTIVITY.test(text)) {
      this.lastToolActivity = now
      return
    }
    const started = (['cc', 'codex', 'gemini'] as const).find(tool => holds(text, TOOLS[tool].start))
    const hasEnded = () =>
      holds(text, TOOLS[this.currentTool].end) || now - this.lastToolActivity > TOOL_TIMEOUT_MS
    if (!started && (this.currentTool === 'generic' || !hasEnded())) return
    this.currentTool = started ?? 'generic'
    this.lastToolActivity = now
  }
}

const holds = (text: string, patterns: readonly RegExp[]) => patterns.some(pattern => pattern.test(text))

function withoutControlSequences(chunk: string): string {
  if (!chunk.includes('\x1b')) return chunk
  return withoutTitles(chunk.replace(/\x1b\[[?>=<]?[\d;]*[A-Za-z]/g, '')).replace(/\x1b[^[]/g, '')
}

/** Written out, since a pattern would search the rest of the chunk anew for each sequence without its end. */
function withoutTitles(text: string): string {
  let plain = ''
  let position = 0
  for (;;) {
    const start = text.indexOf('\x1b]', position)
    const end = start < 0 ? -1 : text.indexOf('\x07', start)
    if (end < 0) return plain + text.slice(position)
    plain += text.slice(position, start)
    position = end + 1
  }
}

function hashBuffer(buffer: string): string {
  let hash = 0
  for (let index = 0; index < buffer.length; index++)
    hash = (Math.imul(hash, 31) + buffer.charCodeAt(index)) | 0
  return hash.toString(16)
}
