/*
 * Folds one Claude Code record into the metadata of its conversation. A record that clears the
 * context resets what was known except the mode; otherwise the settings named by an assistant
 * record or a command's printed answer are laid over it. The context comes last, because its
 * window depends on the model just merged. Changes go into copies, so the earlier metadata stays
 * intact.
 */
import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import { asRecord, type JsonRecord } from '../../disk/json-record'
import { messageContent } from '../claude/blocks'
import { isContextClear, isOwnRecord } from '../claude/commands'
import { localCommandStdout } from '../claude/tagged-text'
import { contextOf, tokenCount } from './context-use'
import { EFFORTS, usableText } from './usable-text'

/** What a record names; a setting that it doesn't name is left out, and an effort of null is named. */
interface ClaudeSetting {
  model?: string
  effort?: string | null
}

const PERMISSION_MODES: Readonly<Record<string, string | null>> = {
  default: null,
  bypassPermissions: 'bypass',
  acceptEdits: 'accept edits',
  plan: 'plan',
  auto: 'auto',
  dontAsk: "don't ask",
}

export function foldClaudeMeta(before: TranscriptMeta | null, record: JsonRecord): TranscriptMeta | null {
  if (isContextClear(record)) {
    if (!before) return null
    const { context: _, ...kept } = before
    return { ...kept, model: null, effort: null }
  }
  // A side chain changes neither mode nor context, but the model and effort of its assistant
  // records do count.
  const mainChain = record.isSidechain !== true
  const named: Partial<TranscriptMeta> = claudeSetting(record)
  const { permissionMode } = record
  const namesMode = record.type === 'user' || record.type === 'permission-mode'
  if (namesMode && mainChain && typeof permissionMode === 'string') {
    // `Object.hasOwn` keeps inherited names such as `toString` from matching; an unlisted mode
    // shows under its own name.
    named.mode = Object.hasOwn(PERMISSION_MODES, permissionMode)
      ? PERMISSION_MODES[permissionMode]
      : permissionMode
  }
  // The nulls come first, so that a first record naming just a mode still yields both required
  // fields.
  const meta = Object.keys(named).length > 0 ? { model: null, effort: null, ...before, ...named } : before

  const { model, usage } = asRecord(record.message)
  // A placeholder model such as `<synthetic>` leaves the context as it was.
  if (!meta || record.type !== 'assistant' || !mainChain || usableText(model) === null) return meta
  const used =
    tokenCount(usage, 'input_tokens') +
    tokenCount(usage, 'cache_creation_input_tokens') +
    tokenCount(usage, 'cache_read_input_tokens')
  const context = contextOf(used, meta.model, null, meta.context)
  return context ? { ...meta, context } : meta
}

function claudeSetting(record: JsonRecord): ClaudeSetting {
  if (record.type !== 'assistant') return claudeCommandSetting(record)
  const setting: ClaudeSetting = {}
  const model = usableText(asRecord(record.message).model)
  if (model !== null) setting.model = model
  // A null effort clears the old one, while an absent field leaves it standing.
  if (record.effort !== undefined) setting.effort = usableText(record.effort)
  return setting
}

const NAMED_MODEL = /^Set model to (?:`([^`]*)`|(.*?)(?: and saved | for this session|$))/
const MODEL_NAME =
  /^(opus|sonnet|haiku|fable|mythos) ([1-9]\d?)(?:\.(0|[1-9]\d?))?(?: \(1M context\))?(?: \(default\))?$/i
const WITH_EFFORT = new RegExp(` with \`(${EFFORTS.join('|')})\` effort$`)
const NAMED_EFFORT = new RegExp(`^Set effort level to (${EFFORTS.join('|')})(?: |$)`)

/** The model or effort that Claude Code says it set when the person used its command for that. */
function claudeCommandSetting(record: JsonRecord): ClaudeSetting {
  const said = localCommandStdout(commandAnswer(record))?.split('\n', 1)[0]
  if (!said) return {}
  const command = usableText(asRecord(record.commandRun).command)

  const named = command === null || command === 'model' ? NAMED_MODEL.exec(said) : null
  if (named) {
    // A name that doesn't fit makes the whole answer count for nothing, its effort included.
    const [, family, major, minor] = MODEL_NAME.exec(named[1] ?? named[2] ?? '') ?? []
    if (family === undefined) return {}
    // `Opus 4.1 (default)` gives `claude-opus-4-1`; for `haiku 4` the filter drops the missing
    // minor, giving `claude-haiku-4`. A minor of 0 is a non-empty text and stays.
    const model = ['claude', family.toLowerCase(), major, minor].filter(Boolean).join('-')
    const effort = WITH_EFFORT.exec(said)?.[1]
    return effort === undefined ? { model } : { model, effort }
  }
  const effort = command === null || command === 'effort' ? NAMED_EFFORT.exec(said)?.[1] : undefined
  return effort === undefined ? {} : { effort }
}

function commandAnswer(record: JsonRecord): unknown {
  if (record.isSidechain === true) return undefined
  if (record.type === 'system' && record.subtype === 'local_command') return record.content
  if (record.type === 'user' && record.isMeta !== true && isOwnRecord(record)) return messageContent(record)
  return undefined
}
