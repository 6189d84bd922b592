import { createStore } from 'zustand/vanilla'
import { followPlace, isSameMemo, type MemoEdit, memoDifferences, mergeMemos } from '../../../../shared/memo'
import type { PhoneMemoSaved, PhoneMemoView } from '../../../../shared/phone/memo'
import { computerWord } from '../../ui/mac'
import { PhoneApiError } from '../requests/client'
import { judgeMemoPull, memoPagesShown, memoWriteSurvives, textOfPages } from './judge'
import { type MaskedPages, mergeWithMacs } from './merge'

const PULL_MS = 2000
const PULL_STALE_MS = 10_000
const SAVE_DEBOUNCE_MS = 800
/** For whoever writes without a pause. */
const LONGEST_UNSAVED_MS = 2000
/** So long a press on Close waits for the Mac. What isn't saved by then is sent once it answers. */
const CLOSE_PATIENCE_MS = 400
const NO_ANSWER = `The ${computerWord} did not answer.`

/** Both wrote at the same place. */
export interface MemoConflict {
  reason: 'changed' | 'overwritten'
  /** The whole memo, with what was written here at that place. */
  mine: MaskedPages
  /** The same with what the Mac has there. */
  macs: MaskedPages
  /** What the two have there. */
  places: ReturnType<typeof memoDifferences>
  onMac: PhoneMemoView
  /** What the two are made of. */
  edits: { mine: MemoEdit; macs: MemoEdit }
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
  private lastWrite: MemoEdit | null = null
  /** Pages that the Mac may have got, since its answers were lost. */
  private unanswered: string[][] = []
  /** Grows whenever a reading that is under way may show less than is known. */
  private generation = 0
  private pullSequence = 0
  private pullingSince: number | null = null
  private isSaving = false
  private view: MemoView | null = null
  private closeTimer: ReturnType<typeof setTimeout> | undefined
  private saveTimer: ReturnType<typeof setTimeout> | undefined
  private unsavedSince: number | null = null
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
      const pages = this.state.getState().pages!
      this.clash(reply, 'overwritten', { mine: this.lastWrite!, macs: { base: pages, mine: pages } })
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
    this.unanswered = []
    this.keep()
    const isSaved = remote === shown && this.state.getState().saveState === 'failed'
    if (isSaved) this.state.setState({ saveState: 'saved', saveError: null })
  }

  private show({ pages, hidden, revision }: PhoneMemoView): void {
    const shown = memoPagesShown(pages)
    this.revision = revision
    this.saved = textOfPages(shown)
    this.lastWrite = null
    this.unanswered = []
    this.turnTo(shown)
    this.state.setState({ pages: shown, hidden: shown.map((_, page) => hidden[page] === true) })
    this.keep()
  }

  /** The page that is shown is followed by its text. */
  private turnTo(pages: readonly string[]): void {
    const { pages: before, page } = this.state.getState()
    if (before?.[page] === undefined) return
    this.state.setState({ page: followPlace({ page, offset: 0 }, before, pages).page })
  }

  private clash(onMac: PhoneMemoView, reason: MemoConflict['reason'], edits: MemoConflict['edits']): void {
    this.clearSaveTimer()
    this.stayOpen()
    const mine = mergeWithMacs(edits.mine, onMac, 'mine')
    const macs = mergeWithMacs(edits.macs, onMac, 'theirs')
    const places = memoDifferences(mine.pages, macs.pages)
    this.state.setState({
      conflict: { reason, mine, macs, places, onMac, edits },
      saveState: 'failed',
      saveError: null,
    })
  }

  /** The person wrote, added or deleted a page. */
  write(pages: string[], hidden = this.state.getState().hidden): void {
    const { pages: before, conflict } = this.state.getState()
    this.state.setState({ pages, hidden })
    this.keep()
    if (conflict) {
      const { onMac, reason, edits } = conflict
      const writeOn = ({ base, mine }: MemoEdit) => ({
        base,
        mine: mergeMemos({ base: before!, mine: pages }, mine).pages,
      })
      this.clash(onMac, reason, { mine: writeOn(edits.mine), macs: writeOn(edits.macs) })
      return
    }
    this.state.setState({ saveState: this.isSaving ? 'saving' : 'idle', saveError: null })
    this.unsavedSince ??= Date.now()
    const left = this.unsavedSince + LONGEST_UNSAVED_MS - Date.now()
    clearTimeout(this.saveTimer)
    this.saveTimer = setTimeout(() => void this.save(), Math.min(SAVE_DEBOUNCE_MS, left))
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
    this.state.setState({ saveState: 'saving', saveError: null })
    try {
      const refused = await this.send(pages, isLeaving)
      this.isSaving = false
      if (refused?.status === 'memo_changed') {
        const edit = this.editOn(refused)
        return this.clash(refused, 'changed', { mine: edit, macs: edit })
      }
      if (refused) return this.fail(refused.message ?? NO_ANSWER)
    } catch (error) {
      this.isSaving = false
      const saveError = saveProblem(error)
      if (saveError === NO_ANSWER) this.unanswered.push(pages)
      return this.fail(saveError)
    }
    this.keep()
    // The person went on writing.
    if (this.shown() !== text) return this.save()
    this.state.setState({ saveState: 'saved' })
    this.closeIfAsked()
  }

  /** Where others have written on the Mac, the pages go there with that. Answers what was refused. */
  private async send(
    pages: string[],
    isLeaving: boolean,
  ): Promise<Exclude<PhoneMemoSaved, { status: 'saved' }> | null> {
    let before: readonly string[] = JSON.parse(this.saved!)
    let sent: readonly string[] = pages
    let answer = await this.deps.save(pages, this.revision, isLeaving)
    while (answer.status === 'memo_changed') {
      this.generation++
      before = memoPagesShown(answer.pages)
      const merged = mergeWithMacs({ ...this.editOn(answer), mine: pages }, answer)
      if (merged.hasClash) return answer
      sent = merged.pages
      answer = isSameMemo(sent, before)
        ? { status: 'saved', revision: answer.revision }
        : await this.deps.save(merged.pages, answer.revision, isLeaving)
    }
    this.generation++
    if (answer.status !== 'saved') return answer
    this.saved = textOfPages(pages)
    // What others wrote comes with the next reading. Until then, no save may take it away.
    this.revision = isSameMemo(sent, pages) ? answer.revision : ''
    this.lastWrite = { base: before, mine: sent }
    this.unanswered = []
    return null
  }

  /** What was written here since the Mac got the last of it. */
  private editOn({ pages }: PhoneMemoView): MemoEdit {
    const saved: string[] = JSON.parse(this.saved!)
    const hasArrived = (mine: string[]) => memoWriteSurvives({ base: saved, mine }, memoPagesShown(pages))
    return { base: this.unanswered.findLast(hasArrived) ?? saved, mine: this.state.getState().pages! }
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

  loadMacs(): void {
    const { conflict } = this.state.getState()
    if (conflict) this.settle(conflict, conflict.macs)
  }

  keepMine(): void {
    const { conflict } = this.state.getState()
    if (conflict) this.settle(conflict, conflict.mine)
  }

  private settle({ onMac }: MemoConflict, { pages, hidden }: MaskedPages): void {
    this.generation++
    this.show(onMac)
    this.turnTo(pages)
    this.state.setState({ pages, hidden, conflict: null, saveState: 'saved' })
    this.keep()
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
    this.unsavedSince = null
  }
}

function saveProblem(error: unknown): string {
  if (!(error instanceof PhoneApiError)) return NO_ANSWER
  if (error.status === 404) return `This session is gone on the ${computerWord}.`
  return error.message
}
