import { SafeFile } from '../../platform/safe-file'
import { parseRecord } from '../disk/json-record'

/**
 * A list in a file of its own that only the person can read. What can't be read of it is kept beside it before the
 * next writing: with it, phones would lose their way in.
 */
export class PrivateList<Item> {
  private readonly file: SafeFile

  constructor(
    path: string,
    /** What the list is called in the file. */
    private readonly name: string,
    private readonly isItem: (value: unknown) => value is Item,
  ) {
    this.file = new SafeFile(path, error =>
      console.error(`[phone] ${name} may not be on the disk yet:`, error),
    )
  }

  read(): Item[] {
    try {
      // In place of a damaged file comes the last one that the disk had, if there is one.
      return this.readFile() ?? this.readFile() ?? []
    } catch (error) {
      console.error(`[phone] could not read ${this.name}:`, error)
      return []
    }
  }

  write(items: readonly Item[]): void {
    this.file.write(JSON.stringify({ [this.name]: items }, null, 2))
  }

  /** Null when the file had to be put out of the way. */
  private readFile(): Item[] | null {
    let text: string | null = null
    try {
      text = this.file.read()
      if (text === null) return []
    } catch (error) {
      console.error(`[phone] could not read ${this.name}:`, error)
    }
    const list = parseRecord(text ?? '')?.[this.name]
    if (!Array.isArray(list)) {
      console.error(`[phone] ${this.name} can't be read; kept as ${this.file.moveAside()}`)
      return null
    }
    const items = list.filter(this.isItem)
    if (items.length < list.length) {
      console.error(`[phone] ${this.name} can't be read in full; kept as ${this.file.copyAside()}`)
    }
    return items
  }
}
