import { EventEmitter } from 'node:events'
import type { ZodMiniType } from 'zod/mini'
import { SafeFile } from './safe-file'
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

interface DocumentEvents<Document> {
  /** After every change of a key's value. */
  changed: [key: keyof Document]
  /** How a writing ended: null when it went well. */
  saved: [error: Error | null]
}

/**
 * The settings-and-records document: one JSON object in one file, held in memory and written whole at every change.
 *
 * `get` answers a copy that the caller may change; nothing is stored before `set`. To change a
 * value, read it after the last wait, in the same step that sets it: what was read earlier may be out of date.
 */
export class DocumentStore<Document extends object> extends EventEmitter<DocumentEvents<Document>> {
  readonly found: FoundDocument
  /** Where the document was kept as it was, when not all of it could be used. */
  readonly setAsideAs: string | null
  private readonly document: Partial<Document>
  private readonly file: SafeFile

  constructor(
    path: string,
    private readonly options: DocumentOptions<Document>,
  ) {
    super()
    this.file = new SafeFile(path, error => this.emit('saved', error))
    const { document, found, setAsideAs } = readDocument(this.file, options.shapes)
    this.document = document ?? { ...options.initial }
    this.found = found
    this.setAsideAs = setAsideAs
  }

  get<Key extends keyof Document>(key: Key): Document[Key] | undefined {
    const value = this.document[key] === undefined ? this.options.defaults[key] : this.document[key]
    return structuredClone(value) as Document[Key] | undefined
  }

  /** A copy of what `pick` takes out of a value: to copy all of it for that takes much longer. */
  getPart<Key extends keyof Document, Part>(
    key: Key,
    pick: (value: Document[Key] | undefined) => Part,
  ): Part {
    return structuredClone(pick(this.document[key] ?? this.options.defaults[key]))
  }

  /** Whether records that the document lacks may come back to it, from a file that was damaged or is missing. */
  mayGetBack(): boolean {
    return this.found !== 'all' || this.file.hasDamaged()
  }

  /** Stores a value whole; `undefined` removes the key. Throws when the value can't be used or written. */
  set<Key extends keyof Document>(key: Key, value: Document[Key] | undefined): void {
    this.change({ [key]: value } as { [Key in keyof Document]?: Document[Key] | undefined })
  }

  /** Stores several values in one writing, so that there is never only one of them. */
  change(values: { [Key in keyof Document]?: Document[Key] | undefined }): void {
    const keys = Object.keys(values) as (keyof Document)[]
    const before = { ...this.document }
    const after = Object.fromEntries(keys.map(key => [key, structuredClone(this.checked(key, values[key]))]))
    Object.assign(this.document, after)
    try {
      this.file.write(JSON.stringify(this.document, null, 2))
    } catch (error) {
      // What the application goes on with is what the file holds.
      for (const key of keys) this.document[key] = before[key]
      this.emit('saved', error as Error)
      throw error
    }
    this.emit('saved', null)
    for (const key of keys) this.emit('changed', key)
  }

  private checked<Key extends keyof Document>(
    key: Key,
    value: Document[Key] | undefined,
  ): Document[Key] | undefined {
    const shape = this.options.shapes?.[key]
    if (!shape || value === undefined) return value
    const { success, data, error } = shape.safeParse(value)
    if (success) return data
    const place = [key, ...error.issues[0]!.path].join('.')
    throw new TypeError(`That can't be stored: ${place} has a value of a wrong kind`)
  }
}

interface ReadDocument<Document> {
  document: Partial<Document> | null
  found: FoundDocument
  setAsideAs: string | null
}

function readDocument<Document>(
  file: SafeFile,
  shapes: DocumentOptions<Document>['shapes'],
): ReadDocument<Document> {
  let document: Partial<Document>
  try {
    const text = file.read()
    if (text === null) return { document: null, found: 'none', setAsideAs: null }
    document = parseDocument(text)
  } catch (error) {
    const setAsideAs = file.moveAside()
    console.error(
      `[store] The stored records could not be read (${(error as Error).message}); see ${setAsideAs}`,
    )
    const { document } = readDocument(file, shapes)
    return { document, found: document ? 'part' : 'damaged', setAsideAs }
  }
  const leftOut = keepUsable(document, shapes)
  if (leftOut.length === 0) return { document, found: 'all', setAsideAs: null }
  const setAsideAs = file.copyAside()
  console.error(`[store] Not all stored records could be used; see ${setAsideAs}. Left out:`, leftOut)
  return { document, found: 'part', setAsideAs }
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
