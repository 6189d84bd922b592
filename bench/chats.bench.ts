/*
 * Measures how long reading, following and listing long conversations keeps this process busy.
 * Sample transcripts are written to a temporary folder, and one ConversationService reads them,
 * with small substitutes for the parts that are not measured. The three measurements run one after
 * another on that same service, so the list of threads comes after the long transcripts have
 * grown. A change in a conversation reaches a Window through the shared map of listeners.
 */
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { deflateRawSync } from 'node:zlib'
import { ConversationService } from '../src/main/conversation/conversation-service'
import { Drafts } from '../src/main/drafts/drafts'
import { ThreadLists } from '../src/main/organisation/thread-lists'
import { TerminalMirror } from '../src/main/terminal/mirror/terminal-mirror'
import { TerminalManager } from '../src/main/terminal/terminal-manager'
import { TranscriptReader } from '../src/main/transcript/transcript-reader'
import { encodeMessage } from '../src/platform/message-text'
import { KnownTurns } from '../src/shared/conversation/changes'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'
import { SAMPLE_AGENTS, type SampleAgent, type SampleConversation, writeSample } from './sample-conversations'

/** Gives about 450 turns. */
const BYTES = 15 * 1024 * 1024
const READS = 15
const RUNS = 3
const SECONDS = 3
const RECORDS_A_SECOND = 10
const THREADS = 50
const WORK = 'while :; do printf "\\r✻ Pondering… ($((i=i+1))s · esc to interrupt)"; sleep 0.1; done\r'

/** How long the chats of long conversations keep everything else waiting. */
export default async function chats(): Promise<Measurement[]> {
  const { log } = console
  console.log = () => {}
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const host = new TerminalManager({ terminalData: (_id, _texts, taken) => taken(), terminalClear() {} })
  const mirror = new TerminalMirror(host)
  const samples = SAMPLE_AGENTS.map((agent): [SampleAgent, SampleConversation] => {
    mkdirSync(join(folder, agent))
    return [agent, writeSample(agent, join(folder, agent), BYTES)]
  })
  // The copies go into a folder that the Claude sample has made, so the samples must be written
  // first.
  const threads = writeThreads(folder)
  const listeners = new Map<string, () => void>()
  // Keys are session ids: a long conversation goes by its agent's name, a thread by the id of its
  // own conversation.
  const sessions = new Map([
    ...samples.map(([agent, { id }]) => [agent, { agent, id }] as const),
    ...threads.map(id => [id, { agent: 'claude', id }] as const),
  ])
  const service = new ConversationService({
    session: id => {
      const session = sessions.get(id)
      return session ? { name: id, cliToolName: session.agent, cliSessionId: session.id } : null
    },
    reader: new TranscriptReader({
      data: agent => join(folder, agent, agent === 'opencode' ? 'opencode.db' : ''),
    }),
    listCommands: async () => [],
    home: folder,
    mirror,
    terminals: host,
    typing: {
      typeForChat: async () => true,
      leaveDraft: async () => {},
      inTypingLane: (_, work) => work(),
      isTyping: () => false,
    },
    inFront: () => Promise.reject(new Error('Nobody types here')),
    readerOnceStarted: () => Promise.reject(new Error('Nobody types here')),
    ownState: () => null,
    restsSince: () => 0,
    isShellInFront: () => false,
    keeper: new Drafts(join(folder, 'drafts.json')),
    resolveAlias: () => undefined,
    openFork: () => Promise.reject(new Error('No forks here')),
    markApiTurns: (_, turns) => turns,
    threadForkedAt: () => null,
    // The listener is looked up at each change, because measureFollowing replaces it in every run.
    // Without one the change is ignored.
    onChange: id => listeners.get(id)?.(),
    attachmentRoot: () => folder,
  })
  try {
    return [
      ...(await measureReads(service)),
      await measureFollowing(service, host, samples, listeners),
      ...(await measureThreads(service, threads)),
    ]
  } finally {
    service.stop()
    await host.killAll()
    mirror.disposeAll()
    rmSync(folder, { recursive: true })
    console.log = log
  }
}

async function measureReads(service: ConversationService): Promise<Measurement[]> {
  const rows: Measurement[] = []
  for (const agent of SAMPLE_AGENTS) {
    // This read is not timed. It finds the number of turns that each timed read then passes on,
    // and takes the cost of a first read on itself.
    const { totalTurns } = await service.getConversation(agent)
    const times: number[] = []
    for (let read = 0; read < READS; read++) {
      const start = performance.now()
      await service.getConversation(agent, totalTurns)
      times.push(performance.now() - start)
    }
    const name = `${agent}: a conversation of ${totalTurns} turns`
    rows.push({ name, value: median(times), unit: 'ms', atMost: 50 })
  }
  return rows
}

/** Windows read again at each notice, while the agents work. */
async function measureFollowing(
  service: ConversationService,
  host: TerminalManager,
  samples: [SampleAgent, SampleConversation][],
  listeners: Map<string, () => void>,
): Promise<Measurement> {
  for (const [agent] of samples) {
    host.createTerminal(agent, tmpdir(), 120, 40, '/bin/sh')
    host.writeInput(agent, WORK)
  }
  await wait(500)
  const pauses: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const windows = samples.map(([agent]) => new Window(service, agent))
    for (const window of windows) {
      // Each run starts with windows that know nothing and a service told to forget the chat, so
      // that opening counts in every run and not in the first alone.
      service.forget(window.agent)
      listeners.set(window.agent, window.read)
    }
    const follow = async () => {
      for (const { agent } of windows) service.subscribe(agent)
      for (let record = 0; record < SECONDS * RECORDS_A_SECOND; record++) {
        for (const [, sample] of samples) sample.grow()
        await wait(1000 / RECORDS_A_SECOND)
      }
    }
    pauses.push(await longestPause(follow))
    // A chat that stands still would make the pause look short. In three seconds with 30 new
    // records, each window must finish at least three reads.
    if (!windows.every(({ reads }) => reads >= SECONDS)) throw new Error('Some chats did not follow')
  }
  const name = 'four chats that open and follow their agents: longest pause'
  return { name, value: median(pauses), unit: 'ms', atMost: 50 }
}

/**
 * Plays the part of an open chat: at each notice it asks for what changed since its last read and
 * packs the answer as if to send it. Reads run one after another, however fast the notices come.
 */
class Window {
  reads = 0
  private readonly known = new KnownTurns()
  /**
   * The end of the chain of reads. If one fails, those after it do not run, and the count of reads
   * stays where it was.
   */
  private last = Promise.resolve()

  constructor(
    private readonly service: ConversationService,
    readonly agent: SampleAgent,
  ) {}

  /**
   * An arrow function, because it is handed over as a bare listener and must keep its window.
   */
  readonly read = () => {
    this.last = this.last.then(async () => {
      await this.known.read(async ids => {
        const changes = await this.service.getConversationChanges(this.agent, undefined, ids)
        // As messages travel to a page.
        deflateRawSync(encodeMessage(['answer', 1, changes]), { level: 1 }).toString('base64')
        return changes
      })
      this.reads++
    })
  }
}

/** The first list of all threads counts the replies in each and quotes what they answer. */
async function measureThreads(service: ConversationService, threads: string[]): Promise<Measurement[]> {
  const lists = new ThreadLists(
    {
      // Every thread hangs on the same turn of the long Claude conversation, whose session id is
      // 'claude'.
      relations: () =>
        threads.map(to => ({
          from: 'claude',
          to,
          kind: 'opened',
          at: 1,
          anchor: { turnTs: null, turnIndex: 1 },
        })),
      sessions: () => ['claude', ...threads].map(id => ({ id, name: id })),
      screen: { activity: () => 'idle', lastOutputAt: () => 0 },
    },
    service,
  )
  // This time covers the whole list, including the gaps in which other things can run. The pause
  // below is the longest stretch without such a gap.
  const start = performance.now()
  const pause = await longestPause(async () => {
    const rows = await lists.all(true)
    if (!rows.every(({ replies }) => replies)) throw new Error('Some threads were not counted')
  })
  return [
    { name: `the first list of ${THREADS} threads`, value: performance.now() - start, unit: 'ms' },
    { name: 'longest pause meanwhile', value: pause, unit: 'ms', atMost: 50 },
  ]
}

/** More conversations of Claude Code, as long as ordinary ones. */
function writeThreads(folder: string): string[] {
  const source = join(folder, 'thread')
  const { id } = writeSample('claude', source, 1024 * 1024)
  const place = join('projects', '-app')
  return Array.from({ length: THREADS }, (_, index) => {
    // Only the first eight characters differ: thread 7 gets '00000007' and the rest of the
    // sample's id. The text of the file is copied unchanged.
    const copy = `${String(index).padStart(8, '0')}${id.slice(8)}`
    copyFileSync(join(source, place, `${id}.jsonl`), join(folder, 'claude', place, `${copy}.jsonl`))
    return copy
  })
}
