import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import type { ZodMiniType } from 'zod/mini'
import { salvage } from './salvage'

/** What the start found of the document. Only when it is all, something may be deleted since nothing names it. */
export type FoundDocument = 'all' | 'part' | 'damaged' | 'none'

export interface DocumentOptions<Document> {
  /** Stand in for missing values. */
  defaults: Partial<Document>
  /** What a new document holds from its first writing on. */
  initial?: Partial<Document>
  /** What values must look like, read or set. */
  shapes?: { readonly [Key in keyof Document]?: ZodMiniType<Document[Key]> }
}

/**
 * The settings-and-records document: one JSON object in one owner-only file, held in memory and written whole,
 * through a temporary file and a rename, at every change.
 *
 * `get` answers a copy that the caller may change; nothing is stored before `set`. To change a
 * value, read it after the last wait, in the same step that sets it: what was read earlier may be out of date.
 */
export class DocumentStore<Document extends object> {
  readonly found: FoundDocument
  /** Where the document was kept as it was, when not all of it could be used. */
  readonly setAsideAs: string | null
  private readonly document: Partial<Document>
  private readonly listeners = new Map<keyof Document, Set<() => void>>()

  constructor(
    private readonly file: string,
    private readonly options: DocumentOptions<Document>,
  ) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    const { document, found, setAsideAs } = readDocument(file, options.shapes)
    this.document = document ?? { ...options.initial }
    this.found = found
    this.setAsideAs = setAsideAs
  }

  get<Key extends keyof Document>(key: Key): Document[Key] | undefined {
    const value = this.document[key] === undefined ? this.options.defaults[key] : this.document[key]
    return structuredClone(value) as Document[Key] | undefined
  }

  /** Stores a value whole; `undefined` removes the key. Throws when the value can't be used or written. */
  set<Key extends keyof Document>(key: Key, value: Document[Key] | undefined): void {
    const before = this.document[key]
    if (value === undefined) delete this.document[key]
    else this.document[key] = structuredClone(this.checked(key, value))
    try {
      this.write()
    } catch (error) {
      // What the application goes on with is what the file holds.
      if (before === undefined) delete this.document[key]
      else this.document[key] = before
      throw error
    }
    for (const listener of [...(this.listeners.get(key) ?? [])]) listener()
  }

  /** Calls the listener after every change of a key; answers a function that ends this. */
  onChange(key: keyof Document, listener: () => void): () => void {
    const listeners = this.listeners.get(key) ?? new Set()
    this.listeners.set(key, listeners)
    listeners.add(listener)
    return () => listeners.delete(listener)
  }

  private checked<Key extends keyof Document>(key: Key, value: Document[Key]): Document[Key] {
    const shape = this.options.shapes?.[key]
    if (!shape) return value
    const { success, data, error } = shape.safeParse(value)
    if (success) return data
    const place = [key, ...error.issues[0]!.path].join('.')
    throw new TypeError(`That can't be stored: ${place} has a value of a wrong kind`)
  }

  private write(): void {
    const temporary = `${this.file}.${process.pid}.tmp`
    writeFileSync(temporary, JSON.stringify(this.document, null, 2), { mode: 0o600 })
    renameSync(temporary, this.file)
  }
}

interface ReadDocument<Document> {
  document: Partial<Document> | null
  found: FoundDocument
  setAsideAs: string | null
}

function readDocument<Document>(
  file: string,
  shapes: DocumentOptions<Document>['shapes'],
): ReadDocument<Document> {
  if (!existsSync(file)) return { document: null, found: 'none', setAsideAs: null }
  // One name for one state of the file, however often it is read before it changes.
  const aside = `${file}.damaged-${timeInName(statSync(file).mtime)}`
  let document: Partial<Document>
  try {
    document = parseDocument(readFileSync(file, 'utf8'))
    chmodSync(file, 0o600)
  } catch (error) {
    renameSync(file, aside)
    console.error(`[store] ${file} could not be read (${(error as Error).message}); it was kept as ${aside}`)
    return { document: null, found: 'damaged', setAsideAs: aside }
  }
  const leftOut = keepUsable(document, shapes)
  if (leftOut.length === 0) return { document, found: 'all', setAsideAs: null }
  copyFileSync(file, aside)
  console.error(`[store] Not all of ${file} could be used; it was kept as ${aside}. Left out:`, leftOut)
  return { document, found: 'part', setAsideAs: aside }
}

function parseDocument<Document>(text: string): Partial<Document> {
  // Some editors and tools put a byte order mark in front.
  const document = JSON.parse(text.replace(/^\uFEFF/, ''))
  if (typeof document === 'object' && document !== null && !Array.isArray(document)) return document
  throw new Error('it holds no JSON object')
}

/** Takes out of the values what can't be used. Answers where that was. */
function keepUsable<Document>(
  document: Partial<Document>,
  shapes: DocumentOptions<Document>['shapes'] = {},
): string[] {
  return (Object.keys(shapes) as (keyof Document & string)[]).flatMap(key => {
    const { value, leftOut } = salvage(shapes[key]!, document[key])
    document[key] = value
    return leftOut.map(path => [key, ...path].join('.'))
  })
}

/** The time as part of a file's name. */
export function timeInName(time: Date): string {
  return time.toISOString().replace(/[:.]/g, '-')
}
