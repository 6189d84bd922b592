import { join } from 'node:path'
import { asRecord, isRecord, type JsonRecord, parseRecord } from '../../disk/json-record'
import { readTextFile, replaceFile } from '../../disk/replace-file'

/** What of the person's our commands have displaced, until it is put back. */
export interface HookState {
  /** What the script runs. */
  claudeStatusLineOriginal?: string
  /** The whole setting. */
  claudeStatusLine?: JsonRecord
  /** What the script runs. */
  codexNotifyOriginal?: string[]
  /** The whole line. */
  codexNotifyLine?: string
}

export class HookStateFile {
  private readonly path: string

  constructor(folder: string) {
    this.path = join(folder, 'hook-state.json')
  }

  read(): HookState {
    const stored = this.stored()
    const { claudeStatusLineOriginal, claudeStatusLine, codexNotifyOriginal, codexNotifyLine } = stored
    return {
      ...(typeof claudeStatusLineOriginal === 'string' && { claudeStatusLineOriginal }),
      ...(isRecord(claudeStatusLine) && { claudeStatusLine }),
      ...(isTexts(codexNotifyOriginal) && { codexNotifyOriginal }),
      ...(typeof codexNotifyLine === 'string' && { codexNotifyLine }),
    }
  }

  write(state: HookState): void {
    replaceFile(this.path, `${JSON.stringify(state, null, 2)}\n`, 0o600)
  }

  private stored(): JsonRecord {
    try {
      return asRecord(parseRecord(readTextFile(this.path) ?? ''))
    } catch {
      return {}
    }
  }
}

export function isTexts(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(item => typeof item === 'string')
}
