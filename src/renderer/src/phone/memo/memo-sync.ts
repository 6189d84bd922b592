import { createStore } from 'zustand/vanilla'
import type { PhoneMemoSaved, PhoneMemoView } from '../../../../shared/phone/memo'
import { computerWord } from '../../ui/mac'
import { PhoneApiError } from '../requests/client'
import { judgeMemoPull, type MemoWrite, memoPagesShown, textOfPages } from './judge'

const PULL_MS = 2000
const PULL_STALE_MS = 10_000
const SAVE_DEBOUNCE_MS = 800
/** So long a press on Close waits for the Mac. What isn't saved by then is sent once it answers. */
const CLOSE_PATIENCE_MS = 400
const NO_ANSWER = `The ${computerWord} did not answer.`

export interface MemoConflict extends PhoneMemoView {
  reason: 'changed' | 'overwritten'
}

export interface MemoState {
  /** Null before the first reading. */
  pages: string[] | null
  /** The one that is shown, or was last. */
  page: number
  /** Which pages hide a secret, and can't be changed here. */
  hidden: boolean[]
  saveState: 'idle' | 'saving' | 'saved' | 'failed'
  /** Why it isn't saved. */
  saveError: string | null
  /** What the Mac has in place of what was written here. */
  conflict: MemoConflict | null
  hasReadFailed: boolean
}

/** What the phone wrote and the Mac doesn't have, with what that began from. */
export interface KeptMemo {
  pages: string[]
  hidden: boolean[]
  saved: string
  revision: string
}

export interface MemoDependencies {
  canWrite: boolean
  read(): Promise<PhoneMemoView>
  /** The page is being left: the request must outlive it. */
  save(pages: string[], revision: string, isLeaving: boolean): Promise<PhoneMemoSaved>
  /** Where written pages wait for the next opening, should they not be saved in this one. */
  kept: { read(): KeptMemo | null; write(memo: KeptMemo | null): void }
}

/** Where the memo is on screen. */
export interface MemoView {
  isComposing(): boolean
  isFocused(): boolean
  close(): void
}

/** Keeps a memo equal here and on the Mac, while people write on both sides. It outlives its view, with what isn't saved yet. */
export class MemoSync {
  readonly state = createStore<MemoState>(() => ({
    pages: null,
    page: 0,
    hidden: [],
    saveState: 'idle',
    saveError: null,
    conflict: null,
    hasReadFailed: false,
  }))
  private revision = ''
  private saved: string | null = null
  private lastWrite: MemoWrite | null = null
  /** Grows whenever a reading that is under way may show less than is known. */
  private generation = 0
  private pullSequence = 0
  private pullingSince: number | null = null
  private isSaving = false
  private view: MemoView | null = null
  private closeTimer: ReturnType<typeof setTimeout> | undefined
  private saveTimer: ReturnType<typeof setTimeout> | undefined
  private pullTimer: ReturnType<typeof setInterval> | undefined

  constructor(private readonly deps: MemoDependencies) {
    const kept = deps.canWrite ? deps.kept.read() : null
    if (!kept) return
    this.revision = kept.revision
    this.saved = kept.saved
    this.state.setState({ pages: kept.pages, hidden: kept.hidden })
  }

  start(view: MemoView): void {
    this.view = view
    this.pullTimer = setInterval(() => {
      if (!document.hidden) void this.pull()
    }, PULL_MS)
    void this.pull()
  }

  /** What isn't saved yet goes on its way. */
  end(): void {
    clearInterval(this.pullTimer)
    this.stayOpen()
    this.view = null
    this.generation++
    void this.save()
  }

  async pull(): Promise<void> {
    if (this.pullingSince !== null && Date.now() - this.pullingSince < PULL_STALE_MS) return
    this.pullingSince = Date.now()
    const sequence = ++this.pullSequence
    const generation = this.generation
    try {
      const reply = await this.deps.read()
      if (sequence === this.pullSequence) this.take(reply, generation)
    } catch {
      const isFirst = sequence === this.pullSequence && this.state.getState().pages === null
      if (isFirst) this.state.setState({ hasReadFailed: true })
    }
    if (sequence === this.pullSequence) this.pullingSince = null
  }

  private take(reply: PhoneMemoView, generation: number): void {
    const { conflict, saveState, saveError } = this.state.getState()
    const shown = this.shown()
    const verdict = judgeMemoPull(
      {
        isOutdated: generation !== this.generation || this.isSaving || conflict !== null,
        knownRevision: this.revision,
        saved: this.saved,
        shown,
        lastWrite: this.lastWrite,
        isComposing: this.view?.isComposing() === true,
        isFocused: this.view?.isFocused() === true,
      },
      reply,
    )
    if (verdict === 'apply') {
      this.show(reply)
      this.state.setState({ hasReadFailed: false, saveState: 'idle', saveError: null })
    } else if (verdict === 'conflict') {
      this.clash(reply, shown === this.saved ? 'overwritten' : 'changed')
    } else if (verdict === 'adopt-revision') this.adopt(reply, shown)
    // The Mac answers again, and lacks what was written meanwhile.
    const waits = saveState === 'failed' ? saveError === NO_ANSWER : saveState === 'idle'
    if (waits && this.saveTimer === undefined && !this.isSaving) void this.save()
  }

  private adopt(reply: PhoneMemoView, shown: string | null): void {
    const pages = memoPagesShown(reply.pages)
    const remote = textOfPages(pages)
    if (this.saved !== null && remote !== this.saved) {
      this.lastWrite = { base: JSON.parse(this.saved), mine: pages }
    }
    this.revision = reply.revision
    this.saved = remote
    this.keep()
    const isSaved = remote === shown && this.state.getState().saveState === 'failed'
    if (isSaved) this.state.setState({ saveState: 'saved', saveError: null })
  }

  private show({ pages, hidden, revision }: PhoneMemoView): void {
    const shown = memoPagesShown(pages)
    this.revision = revision
    this.saved = textOfPages(shown)
    this.lastWrite = null
    this.state.setState({ pages: shown, hidden: shown.map((_, page) => hidden[page] === true) })
    this.keep()
  }

  private clash({ pages, hidden, revision }: PhoneMemoView, reason: MemoConflict['reason']): void {
    this.clearSaveTimer()
    this.stayOpen()
    const conflict = { pages, hidden, revision, reason }
    this.state.setState({ conflict, saveState: 'failed', saveError: null })
  }

  /** The person wrote, added or deleted a page. */
  write(pages: string[], hidden = this.state.getState().hidden): void {
    this.state.setState({ pages, hidden })
    this.keep()
    if (this.state.getState().conflict) return
    this.state.setState({ saveState: this.isSaving ? 'saving' : 'idle', saveError: null })
    this.clearSaveTimer()
    this.saveTimer = setTimeout(() => void this.save(), SAVE_DEBOUNCE_MS)
  }

  async save(isLeaving = false): Promise<void> {
    this.clearSaveTimer()
    const { pages, conflict } = this.state.getState()
    if (!this.deps.canWrite || pages === null || conflict) return
    if (this.isSaving) return
    const text = textOfPages(pages)
    if (text === this.saved) {
      this.closeIfAsked()
      return
    }
    this.isSaving = true
    const base = this.saved
    this.state.setState({ saveState: 'saving', saveError: null })
    try {
      const answer = await this.deps.save(pages, this.revision, isLeaving)
      this.isSaving = false
      this.generation++
      if (answer.status === 'memo_changed') {
        const onMac = textOfPages(memoPagesShown(answer.pages))
        if (onMac === base) {
          // Nobody wrote there: the Mac was only started anew, which gives the same pages another revision.
          this.revision = answer.revision
          return this.save(isLeaving)
        }
        // It may have what was written here, from a save whose answer got lost.
        if (onMac !== text) return this.clash(answer, 'changed')
      } else if (answer.status !== 'saved') return this.fail(answer.message ?? NO_ANSWER)
      this.revision = answer.revision
      this.saved = text
      this.lastWrite = base === null ? null : { base: JSON.parse(base), mine: pages }
    } catch (error) {
      this.isSaving = false
      return this.fail(saveProblem(error))
    }
    this.keep()
    // The person went on writing.
    if (this.shown() !== text) return this.save()
    this.state.setState({ saveState: 'saved' })
    this.closeIfAsked()
  }

  private fail(saveError: string): void {
    this.state.setState({ saveState: 'failed', saveError })
    if (saveError === NO_ANSWER) this.closeIfAsked()
    else this.stayOpen()
  }

  /** Once what was written is saved, if that doesn't take long. */
  close(): void {
    const { conflict, saveState } = this.state.getState()
    const hasUnsaved = this.isSaving || (this.deps.canWrite && this.shown() !== this.saved)
    if (conflict || saveState === 'failed' || !hasUnsaved) this.view?.close()
    else {
      this.closeTimer ??= setTimeout(() => this.closeIfAsked(), CLOSE_PATIENCE_MS)
      void this.save()
    }
  }

  /** What was written here goes. */
  loadMacs(): void {
    const { conflict } = this.state.getState()
    if (!conflict) return
    this.generation++
    this.show(conflict)
    this.state.setState({ conflict: null, saveState: 'saved' })
  }

  /** What was written here takes the place of what the Mac has. */
  keepMine(): void {
    const { conflict } = this.state.getState()
    if (!conflict) return
    this.generation++
    this.revision = conflict.revision
    this.saved = textOfPages(memoPagesShown(conflict.pages))
    this.lastWrite = null
    this.state.setState({ conflict: null })
    void this.save()
  }

  private closeIfAsked(): void {
    if (this.closeTimer === undefined) return
    this.stayOpen()
    this.view?.close()
  }

  private stayOpen(): void {
    clearTimeout(this.closeTimer)
    this.closeTimer = undefined
  }

  private shown(): string | null {
    const { pages } = this.state.getState()
    return pages && textOfPages(pages)
  }

  private keep(): void {
    const { pages, hidden } = this.state.getState()
    const { saved, revision } = this
    const isUnsaved = pages !== null && saved !== null && textOfPages(pages) !== saved
    if (this.deps.canWrite) this.deps.kept.write(isUnsaved ? { pages, hidden, saved, revision } : null)
  }

  private clearSaveTimer(): void {
    clearTimeout(this.saveTimer)
    this.saveTimer = undefined
  }
}

function saveProblem(error: unknown): string {
  if (!(error instanceof PhoneApiError)) return NO_ANSWER
  if (error.status === 404) return `This session is gone on the ${computerWord}.`
  return error.message
}
