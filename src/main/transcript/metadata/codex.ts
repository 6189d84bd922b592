/*
 * Folds one Codex record into the metadata of its conversation. Turn contexts, session records and
 * applied thread settings collect the fields they name, which `withNamed` lays over what was
 * known, while token counts set the context. Records that name nothing usable there give back the
 * metadata they were handed.
 */
import type { TranscriptMeta } from '../../../shared/conversation/metadata'
import { asRecord, type JsonRecord } from '../../disk/json-record'
import { contextOf, tokenCount } from './context-use'
import { usableText } from './usable-text'

/**
 * Shared by all conversations, so it is spread into new objects and never changed.
 */
const NOTHING_KNOWN: TranscriptMeta = { model: null, effort: null }

export function foldCodexMeta(before: TranscriptMeta | null, record: JsonRecord): TranscriptMeta | null {
  const payload = asRecord(record.payload)
  switch (record.type) {
    case 'event_msg':
      if (payload.type === 'token_count') return withTokenCount(before, asRecord(payload.info))
      if (payload.type === 'thread_settings_applied') {
        return withThreadSettings(before, asRecord(payload.thread_settings))
      }
      return before
    case 'turn_context':
    case 'session_meta':
      return withTurnContext(before, payload)
    default:
      return before
  }
}

function withTokenCount(before: TranscriptMeta | null, info: JsonRecord): TranscriptMeta {
  const meta = before ?? NOTHING_KNOWN
  const used = tokenCount(info.last_token_usage, 'total_tokens')
  // A missing or zero size becomes null, which `contextOf` takes as an unknown window.
  const window = tokenCount(info, 'model_context_window') || null
  const context = contextOf(used, meta.model, window, meta.context)
  return context ? { ...meta, context } : { ...meta }
}

function withThreadSettings(before: TranscriptMeta | null, settings: JsonRecord): TranscriptMeta | null {
  const named: Partial<TranscriptMeta> = {}
  const model = usableText(settings.model)
  if (model !== null) named.model = model
  // Unlike in a turn context, a model named alone keeps the old effort here; a null field still
  // clears it.
  if (settings.reasoning_effort !== undefined) named.effort = usableText(settings.reasoning_effort)
  return withNamed(before, named)
}

function withTurnContext(before: TranscriptMeta | null, payload: JsonRecord): TranscriptMeta | null {
  const settings = asRecord(asRecord(payload.collaboration_mode).settings)
  const named: Partial<TranscriptMeta> = {}
  const model = usableText(payload.model) ?? usableText(settings.model)
  // A field that is there but null says that there is no effort, so it isn't passed over.
  const effort = [payload.effort, payload.reasoning_effort, settings.reasoning_effort].find(
    value => value !== undefined,
  )
  if (model !== null) named.model = model
  // A model without any effort field gives `usableText(undefined)`, which is null, so the effort
  // of the previous model doesn't stick to the new one.
  if (model !== null || effort !== undefined) named.effort = usableText(effort)
  const mode = codexMode(payload)
  if (mode !== null) named.mode = mode
  return withNamed(before, named)
}

function withNamed(before: TranscriptMeta | null, named: Partial<TranscriptMeta>): TranscriptMeta | null {
  return Object.keys(named).length > 0 ? { ...NOTHING_KNOWN, ...before, ...named } : before
}

/** The mode that the chat shows, or null when the payload names none. */
function codexMode(payload: JsonRecord): string | null {
  const mode = usableText(asRecord(payload.collaboration_mode).mode)
  if (mode !== null && mode !== 'default') return mode
  const sandbox = usableText(asRecord(payload.sandbox_policy).type)
  // `workspace-write` reads `workspace write`. Without a sandbox type the answer is null, and the
  // mode known before stays.
  return sandbox === 'danger-full-access' ? 'full access' : (sandbox?.replaceAll('-', ' ') ?? null)
}
