import { statSync } from 'node:fs'
import { isInteractiveOpencode, resumableOpencodeCommand } from '../../agent-programs/opencode/command'
import { type OpenFiles, readOpenFiles } from '../../agent-programs/processes/open-files'
import { parentsOf, shellAbove } from '../../agent-programs/processes/process-tree'
import type { OpencodePrompt } from '../../transcript/opencode/session-read'
import type { FoundSession } from '../../transcript/opencode/sessions'
import { latestPrompts } from '../../transcript/opencode/store'
import { opencodeTitleStart } from '../../transcript/opencode/titles'
import { openSession, type RunningOpencode } from './opencode-process'
import { type Finding, SessionSync, type SessionSyncDependencies } from './session-sync'

const DEFAULT_INTERVAL_MS = 5_000
/** The processes are looked at this often although neither the store nor a title changed. */
const DEFAULT_FULL_SCAN_MS = 30_000
/** How many steps up from an OpenCode its terminal's shell is looked for. */
const MAX_DEPTH = 4
const HOME_SCREEN_TITLE = 'OpenCode'

interface OpencodeSessionSyncDependencies extends SessionSyncDependencies {
  /** The store that an OpenCode uses unless it is told otherwise; null without one. */
  defaultStore(): string | null
  /** A terminal's window title as its program last set it. */
  title(terminalId: string): string | undefined
  /** The texts in the panels on a terminal's screen, the lowest one last. */
  messages(terminalId: string): readonly string[]
  fullScanMs?: number
  openFiles?(pid: number): Promise<OpenFiles>
  /** `command` starts OpenCode again, without the part that names the session. */
  onConversation(terminalId: string, sessionId: string, command: string, folder: string | null): unknown
}

/** Finds the sessions of the OpenCodes in the terminals, by what each shows and the store it has open. */
export class OpencodeSessionSync extends SessionSync {
  /** The store's mark and the terminals' titles at the last scan. */
  private seen = ''
  private scannedAt = 0
  /** By process, the session that each showed when that could last be told, and its terminal's title then. */
  private shown = new Map<number, { id: string; title: string }>()
  /** A folder can have hundreds of sessions with one title, and few of them change. */
  private readonly knownPrompts = new Map<string, { updated: number; prompts: readonly OpencodePrompt[] }>()

  constructor(private readonly dependencies: OpencodeSessionSyncDependencies) {
    super('opencode', dependencies, DEFAULT_INTERVAL_MS)
  }

  protected async poll(now: number): Promise<void> {
    const { ptyPids, fullScanMs = DEFAULT_FULL_SCAN_MS, openFiles = readOpenFiles } = this.dependencies
    const defaultStore = this.dependencies.defaultStore()
    const mark = storeMark(defaultStore)
    const shells = ptyPids()
    const titles = new Map([...shells.values()].map(id => [id, this.dependencies.title(id) ?? '']))
    if (mark === '' && ![...titles.values()].some(isOpencodeTitle)) return
    const seen = [mark, ...[...titles].map(([id, title]) => `${id}=${title}`)].join('\n')
    if (shells.size === 0 || (seen === this.seen && now - this.scannedAt < fullScanMs)) return

    const rows = await this.processes()
    if (rows.length === 0) return
    this.seen = seen
    this.scannedAt = now

    const parents = parentsOf(rows)
    const running: RunningOpencode[] = []
    for (const row of rows) {
      const { pid, argv } = row
      if (!isInteractiveOpencode(argv)) continue
      const shell = shells.has(pid) ? pid : shellAbove(pid, parents, shells, MAX_DEPTH)?.shell
      const terminalId = shell && shells.get(shell)
      if (!terminalId) continue
      const last = this.shown.get(pid)?.id ?? null
      running.push({ row, terminalId, title: titles.get(terminalId)!, last, ...(await openFiles(pid)) })
    }
    this.shown = new Map([...this.shown].filter(([pid]) => running.some(({ row }) => row.pid === pid)))

    const findings: (Finding & { command: string; folder: string | null })[] = []
    for (const opencode of running) {
      const { row, terminalId, title, cwd: folder } = opencode
      const isShownElsewhere = (id: string) =>
        running.some(other => {
          const shown = this.shown.get(other.row.pid)
          return other !== opencode && shown?.id === id && shown.title === other.title
        })
      const { messages } = this.dependencies
      const conversationId = await openSession(opencode, {
        rows,
        defaultStore,
        openFiles,
        messages,
        prompts: this.prompts,
        isShownElsewhere,
      })
      if (conversationId === null || findings.some(found => found.conversationId === conversationId)) continue
      this.shown.set(row.pid, { id: conversationId, title })
      const command = resumableOpencodeCommand(row.argv)
      findings.push({ terminalId, conversationId, processKey: `${row.pid}`, command, folder })
    }
    for (const { terminalId, conversationId, command, folder } of this.news(findings)) {
      await this.dependencies.onConversation(terminalId, conversationId, command, folder)
    }
  }

  private readonly prompts = (store: string, { id, updated }: FoundSession): readonly OpencodePrompt[] => {
    const known = this.knownPrompts.get(id)
    if (known?.updated === updated) return known.prompts
    const prompts = latestPrompts(store, id)
    this.knownPrompts.set(id, { updated, prompts })
    return prompts
  }
}

/** Changes with every write to the store; empty when there is none. */
function storeMark(store: string | null): string {
  const file = store === null ? undefined : statSync(store, { throwIfNoEntry: false })
  if (!file) return ''
  const log = statSync(`${store}-wal`, { throwIfNoEntry: false })
  return [file.ino, file.mtimeMs, log?.size, log?.mtimeMs].join(':')
}

function isOpencodeTitle(title: string): boolean {
  return title === HOME_SCREEN_TITLE || opencodeTitleStart(title) !== null
}
