/*
 * Answers the calls of a chat from fixed lists, with short pauses in place of a real connection.
 * The outcome of a message or a file is picked by words in its text or by its name, so each state
 * can be brought about by hand. Searches filter the lists without regard to case. Dictation is a
 * small object of its own that sends timed events to its listeners, and has to be started before
 * it says anything.
 */
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import type { SendResult } from '../../../../shared/conversation/chat-result'
import type { ChatFile, ChatTransport, SendOptions } from '../../../../shared/conversation/chat-transport'
import type { DictationControls, DictationEvent } from '../../../../shared/dictation'
import type { SessionMention } from '../../../../shared/organisation/session-mentions'

/**
 * All five names contain "re", the draft of the first box on the sheet. Exactly one is built in,
 * which is what remains when hasSkills is false. The array is handed out itself, so callers must
 * not change it.
 */
const COMMANDS: ChatCommand[] = [
  { name: 'review', description: 'Look through the changes of this branch', source: 'skill', uses: 9 },
  {
    name: 'release-notes',
    description: 'Write what is new from the merged work',
    source: 'project',
    uses: 8,
  },
  { name: 'refund-report', description: 'Count refunds by day and reason', source: 'command', uses: 7 },
  {
    name: 'resume',
    description: 'Go on with an earlier conversation',
    source: 'builtin',
    terminal: 'always',
    uses: 6,
  },
  { name: 'pr-review', description: 'Answer the comments of a pull request', source: 'skill', uses: 5 },
]

/**
 * Both names hold "pay", so that query finds the two of them. The second has no relation, which is
 * the other case to show.
 */
const SESSIONS: SessionMention[] = [
  {
    id: '8c41f2aa-0000-4000-8000-000000000000',
    name: 'Payment mails',
    workspace: 'mail-worker',
    relation: 'below',
  },
  { id: '1c9f03aa-0000-4000-8000-000000000000', name: 'Payout report', workspace: 'billing-api' },
]

/**
 * The query "pay" finds the first three. The last has a space in its name.
 */
const FILES = ['src/payments/refund.ts', 'src/payments/webhooks.ts', 'docs/payments.md', 'My Notes.md']

const PAUSE_MS = 300
/**
 * Resolves after the given time and never rejects.
 */
const pause = (ms = PAUSE_MS) => new Promise(resolve => setTimeout(resolve, ms))

/**
 * Ignores case on both sides. An empty query matches everything.
 */
const holds = (text: string, query: string) => text.toLowerCase().includes(query.toLowerCase())

/**
 * A conversation that nobody leads, to look at the pieces of a chat without an application. A message is refused, queued
 * or lost when it says so.
 */
export class ExampleTransport implements Partial<Omit<ChatTransport, 'send'>> {
  /** While they are read on another machine, there are none. */
  hasSkills = true

  /**
   * The phrases are tested in order and with their exact case, after the same pause for all. The
   * first match decides: a text with both "lose this" and "queue this" throws.
   */
  async send(text: string, options?: SendOptions): Promise<SendResult> {
    await pause()
    if (text.includes('lose this')) throw new Error('The connection was lost.')
    if (text.includes('refuse this')) {
      return {
        status: 'rejected',
        reason: 'awaiting_input',
        message: 'The agent is asking a question. Answer it first — Enter would pick the highlighted option.',
      }
    }
    // Refused just as long as the sender hasn't agreed to clear the terminal's line. "busy" is
    // rejected along with the text found there; sent again with clearDraft, it passes.
    if (text.includes('busy') && !options?.clearDraft) {
      return {
        status: 'rejected',
        reason: 'input_busy',
        message: 'The terminal input line already has text.',
        draft: 'and the mails',
      }
    }
    return { status: text.includes('queue this') ? 'queued' : 'sent' }
  }

  async attachFile(_sessionId: string, { name }: ChatFile) {
    // This promise never settles, so the file stays in its loading state for good.
    if (name === 'gateway.log') await new Promise(() => {})
    await pause(50)
    // Any other name is attached after 50 ms, with a path made from the name; no content is
    // stored.
    if (name !== 'dump.sql') return { status: 'attached' as const, path: `/tmp/orvane-chat/${name}` }
    return {
      status: 'rejected' as const,
      reason: 'too_large' as const,
      message: 'Files are limited to 32 MB.',
    }
  }

  /**
   * Reads hasSkills at each call. When false, the list has two entries: a notice with an empty
   * name, then the built-in command.
   */
  async listCommands(): Promise<ChatCommand[]> {
    await pause(20)
    if (this.hasSkills) return COMMANDS
    return [
      { name: '', description: 'Reading the skills of build-box…', source: 'notice' },
      ...COMMANDS.filter(({ source }) => source === 'builtin'),
    ]
  }

  async searchFiles(_sessionId: string, query: string) {
    await pause(20)
    return FILES.filter(path => holds(path, query))
  }

  async listSessionMentions(_sessionId: string, query: string) {
    return SESSIONS.filter(({ name }) => holds(name, query))
  }

  /**
   * Looks at labels alone: "pay" finds the deployment, "staging" doesn't, though the detail has
   * it.
   */
  async listPluginMentions(_sessionId: string, query: string) {
    const items = [
      {
        id: '1',
        label: 'payments-api 4.1.9',
        detail: 'staging, 2h ago',
        text: 'payments-api 4.1.9 on staging',
      },
    ]
    // With no match the whole group is left out, so no title stands over an empty list.
    const found = items.filter(({ label }) => holds(label, query))
    return found.length > 0 ? [{ pluginId: 'deployments', title: 'Deployments', items: found }] : []
  }

  async listBackgroundTasks() {
    // Counted back from the moment of the call, so a task has the same age whenever it is asked
    // for: 860 seconds is 14 minutes 20.
    const at = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString()
    // Base for the entries below; fields written after the spread override it. The ended ones
    // replace status and endedAt, and ran 900 - 800 = 100 seconds.
    const task = { agent: null, endedAt: null, status: 'running' as const }
    return {
      tasks: [
        { ...task, id: '1', kind: 'shell' as const, title: 'npm run dev', startedAt: at(860) },
        {
          ...task,
          id: '2',
          kind: 'agent' as const,
          agent: 'Claude',
          title: 'Read the gateway’s docs',
          startedAt: at(75),
        },
        ...['failed', 'completed', 'lost'].map((status, index) => ({
          ...task,
          id: `ended ${index}`,
          kind: 'shell' as const,
          title: `npm test ${index}`,
          status: status as 'failed',
          startedAt: at(900),
          endedAt: at(800),
        })),
      ],
      moreRunning: 0,
      serverTime: new Date().toISOString(),
    }
  }

  /**
   * Uses no `this`, because Status passes it on as a bare function.
   */
  openLink(url: string): void {
    window.open(url, '_blank', 'noopener')
  }

  /**
   * Made with each transport, so boxes don't hear each other's dictation. The class stands further
   * down, which works because no transport is constructed while this module is still loading.
   */
  readonly dictation = new ExampleDictation()
}

/** Says one sentence, word by word, until it is stopped. */
class ExampleDictation implements DictationControls {
  private readonly listeners = new Set<(event: DictationEvent) => void>()
  /**
   * Goes up with each start; events carry it so that a listener can tell one dictation from the
   * next.
   */
  private lastId = 0
  private timer: ReturnType<typeof setInterval> | undefined

  status = async () => ({
    available: true,
    reason: null,
    locale: 'en-GB',
    speech: 'authorized' as const,
    mic: 'authorized' as const,
  })

  /**
   * Returns the id before any event is sent: "listening" and the first partial wait for their
   * timers.
   */
  start = async () => {
    await pause(100)
    const id = ++this.lastId
    const words = 'Give old refunds a key and count those that'.split(' ')
    let said = 0
    setTimeout(() => this.tell({ id, type: 'listening' }), 100)
    this.timer = setInterval(() => {
      // Stops growing at the ninth word, after about 1.35 seconds. From then on the full text is
      // repeated until the timer is cleared.
      said = Math.min(said + 1, words.length)
      this.tell({ id, type: 'partial', text: words.slice(0, said).join(' ') })
    }, 150)
    return { status: 'started' as const, id }
  }

  /**
   * Partials end at once; the final text comes 300 ms later and is shorter than what the partials
   * reached, so the listener has to replace them. "ended" follows the final text.
   */
  stop = (id: number) => {
    clearInterval(this.timer)
    setTimeout(() => {
      this.tell({ id, type: 'final', text: 'Give old refunds a key.' })
      this.tell({ id, type: 'ended' })
    }, PAUSE_MS)
  }

  /**
   * Ends the partials without sending a final text.
   */
  cancel = () => clearInterval(this.timer)

  /**
   * Returns the function that removes the listener again.
   */
  onEvent = (listener: (event: DictationEvent) => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  private tell(event: DictationEvent): void {
    for (const listener of this.listeners) listener(event)
  }
}
