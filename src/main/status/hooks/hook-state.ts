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
  /** Claude Code's settings, as the person wrote them and as we did. */
  claudeSettings?: { before: string; written: string }
}

export class HookStateFile {
  private readonly path: string

  constructor(
    folder: string,
    private readonly isOurCommand: (command: unknown) => boolean,
    private readonly isOurNotify: (value: unknown) => boolean,
  ) {
    this.path = join(folder, 'hook-state.json')
  }

  /** Earlier versions took scripts of ours for the person's, once the home folder had another path. */
  read(): HookState {
    const {
      claudeStatusLineOriginal,
      claudeStatusLine,
      codexNotifyOriginal,
      codexNotifyLine,
      claudeSettings,
    } = this.stored()
    const { before, written } = asRecord(claudeSettings)
    return {
      ...(!this.isOurCommand(claudeStatusLineOriginal) && {
        ...(typeof claudeStatusLineOriginal === 'string' && { claudeStatusLineOriginal }),
        ...(isRecord(claudeStatusLine) && { claudeStatusLine }),
      }),
      ...(!this.isOurNotify(codexNotifyOriginal) && {
        ...(isTexts(codexNotifyOriginal) && { codexNotifyOriginal }),
        ...(typeof codexNotifyLine === 'string' && { codexNotifyLine }),
      }),
      ...(typeof before === 'string' &&
        typeof written === 'string' && { claudeSettings: { before, written } }),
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
