import { EventEmitter } from 'node:events'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { SafeFile } from '../../platform/safe-file'
import { type Draft, isNewer, ownerOf, timeAfter } from '../../shared/drafts'
import { isRecord } from '../disk/json-record'

const SAVE_DELAY_MS = 300
/** After a writing that failed, such as on a full disk. */
const RETRY_MS = 10_000

/** The ids of all that can be written about, by the kind of place. Other kinds stay until somebody removes them. */
export type DraftOwners = Readonly<Record<string, () => Iterable<string>>>

/** Hears of each draft that changed, and which page wrote it. */
type OnWritten = (place: string, draft: Draft, pageId?: number) => void

/** A draft with its value as the file has it: only what changed is written out anew. */
interface Kept {
  json: string
  at: number
}

/**
 * Keeps what people have written and not yet sent, whoever shows it, each under a key for its place. It is in the file
 * within a second, and what is gone is gone from there at once: nothing that was sent comes back.
 */
export class Drafts extends EventEmitter<{
  /** How a writing ended: null when it went well. */
  saved: [error: Error | null]
}> {
  /** Those that are gone stay, as null: an older one may still be on its way. */
  private readonly drafts: Map<string, Kept>
  private readonly file: SafeFile
  private timer: NodeJS.Timeout | undefined
  private isChanged = false
  private saving: Promise<unknown> = Promise.resolve()

  constructor(
    path: string,
    private readonly onWritten: OnWritten = () => {},
  ) {
    super()
    this.file = new SafeFile(path, error => this.emit('saved', error))
    this.drafts = readDrafts(this.file)
  }

  all(): Record<string, Draft> {
    const there = [...this.drafts].filter(isThere)
    return Object.fromEntries(there.map(([place, { json, at }]) => [place, { value: JSON.parse(json), at }]))
  }

  read(place: string): unknown {
    return JSON.parse(this.drafts.get(place)?.json ?? 'null')
  }

  /** Null removes it. */
  write(place: string, value: unknown, at?: number, pageId?: number): void {
    const before = this.drafts.get(place)
    const draft = { value: value ?? null, at: at ?? timeAfter(before) }
    if (!isNewer(draft, before)) return
    const json = JSON.stringify(draft.value)
    this.drafts.set(place, { json, at: draft.at })
    if (json === (before?.json ?? 'null')) return
    this.onWritten(place, draft, pageId)
    this.isChanged = true
    if (json === 'null') void this.saved()
    else this.saveAfter(SAVE_DELAY_MS)
  }

  /**
   * Ends once the file has all that was written so far. What goes from one place to another in one step is never in both
   * there, nor in none.
   */
  saved(): Promise<void> {
    const saving = this.saving.then(() => nextTurn()).then(() => this.save())
    this.saving = saving
    return saving
  }

  /** It was sent. What is written there from now on, by whoever sent it, is newer. */
  remove(place: string, pageId?: number): void {
    const draft = this.drafts.get(place)
    if (draft) this.write(place, null, draft.at, pageId)
  }

  /** Drops what belongs to something that is gone. What was gone before by itself is forgotten. */
  prune(owners: DraftOwners): void {
    const places = [...this.drafts].map(([place, { json }]) => ({ place, json, ...ownerOf(place) }))
    for (const [kind, ids] of Object.entries(owners)) {
      const own = places.filter(place => place.kind === kind)
      const existing = new Set(own.length > 0 ? ids() : [])
      for (const { place, json, id } of own) {
        if (existing.has(id)) continue
        if (json === 'null') this.drafts.delete(place)
        else this.remove(place)
      }
    }
  }

  private saveAfter(delay: number): void {
    this.timer ??= setTimeout(() => void this.saved(), delay).unref()
  }

  private async save(): Promise<void> {
    if (!this.isChanged) return
    this.isChanged = false
    clearTimeout(this.timer)
    this.timer = undefined
    const lines = [...this.drafts]
      .filter(isThere)
      .map(([place, { json, at }]) => `${JSON.stringify(place)}:{"at":${at},"value":${json}}`)
    try {
      await this.file.writeAside(`{"version":1,"drafts":{\n${lines.join(',\n')}\n}}\n`)
      this.emit('saved', null)
    } catch (error) {
      this.isChanged = true
      this.saveAfter(RETRY_MS)
      this.emit('saved', error as Error)
    }
  }
}

const isThere = ([, { json }]: [string, Kept]) => json !== 'null'

function readDrafts(file: SafeFile): Map<string, Kept> {
  try {
    const document: unknown = JSON.parse(file.read() ?? '{"version":1,"drafts":{}}')
    if (!isRecord(document) || document['version'] !== 1 || !isRecord(document['drafts'])) {
      throw new Error('it holds no drafts')
    }
    const drafts = Object.entries(document['drafts']).flatMap(([place, draft]): [string, Kept][] => {
      if (!isRecord(draft) || typeof draft['at'] !== 'number') return []
      return [[place, { json: JSON.stringify(draft['value'] ?? null), at: draft['at'] }]]
    })
    return new Map(drafts)
  } catch (error) {
    const aside = file.moveAside()
    console.error(`[drafts] What was written could not be read (${(error as Error).message}); see ${aside}`)
    return readDrafts(file)
  }
}
