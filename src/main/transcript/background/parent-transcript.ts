import { statSync } from '../../disk/answering'
import type { Steps } from '../../disk/steps'
import { FileCursor, TranscriptReplacedError } from '../file-cursor'
import { TaskRecords } from './task-records'

/** What was read of one conversation's transcript so far. */
export class ParentTranscript {
  records = new TaskRecords()
  private cursor: FileCursor

  constructor(
    private readonly path: string,
    /** How many of the file's newest bytes a first read takes. */
    private readonly window: number,
  ) {
    this.cursor = new FileCursor({ path })
  }

  /**
   * Reads what was added. A file that can't be read leaves what is known as it is. Another call may come between any
   * two steps: each of them takes the lines that are next.
   */
  *advance(): Steps<void> {
    try {
      if (!statSync(this.path).isFile()) return
      this.look()
      for (let lines = this.cursor.readLines(); lines; lines = this.cursor.readLines()) {
        for (const { text } of lines) this.records.scan(text)
        yield
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === undefined) throw error
    }
  }

  private look(): void {
    try {
      this.cursor.look()
    } catch (error) {
      if (!(error instanceof TranscriptReplacedError)) throw error
      this.records = new TaskRecords()
      this.cursor = new FileCursor({ path: this.path })
      this.cursor.look()
    }
    if (this.cursor.offset === 0) this.cursor.skipTo(Math.max(0, this.cursor.size - this.window))
  }
}
