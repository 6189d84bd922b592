/*
 * Folds what stands on the user's side of a transcript into the state: prompts, shell commands and
 * their output, compaction summaries, task notifications and tool results. A record's content is
 * either text or a list of blocks, and each form has its own path. Both try the special readings
 * first, and only what is left over becomes a prompt. Prompts queued while the agent worked come
 * in as attachments and take a shorter path.
 */
import type { TurnPart } from '../../../shared/conversation/turns'
import { asRecord, type JsonRecord } from '../../disk/json-record'
import { blockText, messageContent } from './blocks'
import { claudeCommandEcho, isCommandEntry, isContextClear, isOwnRecord } from './commands'
import { takeNotification } from './fold-notification'
import { takeHostResult, takeToolResult } from './fold-result'
import { addCommandOutput } from './fold-system'
import { claudeImages } from './pictures'
import { addNotice, type ClaudeParseState, pushPrompt, timeOf } from './state'
import {
  bashStreams,
  between,
  capNotice,
  localCommandOutput,
  trimLineFeeds,
  unwrapPastes,
} from './tagged-text'
import { tamlinPrompt } from './tamlin'

/** That a conversation was compacted, its summary tells. */
const TELLS_NOTHING = /^(?:\(no content\)$|Compacted\b)/

export function foldUser(state: ClaudeParseState, record: JsonRecord): void {
  // The call maps must go along with the turns: a result that arrives later would otherwise be
  // written to a tool that is no longer shown.
  if (isContextClear(record)) {
    state.turns = []
    state.pending.clear()
    state.calls.clear()
    state.lastPrompt = null
    return
  }
  const content = messageContent(record)
  // This has to come before the content is looked at, or the summary would be shown as a prompt.
  if (record.isCompactSummary === true) {
    state.turns.push({
      role: 'user',
      ts: timeOf(record),
      parts: [{ kind: 'compact', text: summaryText(content) }],
    })
  } else if (typeof content === 'string') {
    foldPromptText(state, record, content)
  } else if (Array.isArray(content)) {
    foldPromptBlocks(state, record, content)
  }
}

function summaryText(content: unknown): string {
  if (typeof content === 'string') return content
  return Array.isArray(content) ? content.map(block => blockText(block) ?? '').join('\n') : ''
}

function foldPromptText(state: ClaudeParseState, record: JsonRecord, text: string): void {
  if (takeNotification(state, text, timeOf(record))) return
  // For a command "review" with the arguments "src", the prompt reads "/review src" and a skill
  // part follows it. Built-in commands give null here and are dropped further down.
  const echo = claudeCommandEcho(text)
  if (echo) {
    pushPrompt(state, record, [
      { kind: 'text', text: echo.text },
      { kind: 'skill', skill: echo.skill },
    ])
    return
  }
  if (isOwnRecord(record)) {
    const command = between(text.trim(), '<bash-input>', '</bash-input>')
    if (command !== null) {
      pushPrompt(state, record, [{ kind: 'shell', command }])
      return
    }
    if (takeShellOutput(state, text)) return
    const output = localCommandOutput(text)
    // There is no return after this: a text that opens with "<local-command" is stopped by
    // isCommandEntry below, while ordinary words in such a record go on to become a prompt.
    if (!TELLS_NOTHING.test(output)) addCommandOutput(state, output, timeOf(record))
  }
  if (isCommandEntry(text, record)) return
  pushPrompt(state, record, [{ kind: 'text', text: unwrapPastes(text) }])
}

function takeShellOutput(state: ClaudeParseState, text: string): boolean {
  const streams = bashStreams(text)
  // From here on the answer is true even if no shell command waits for output, so that the streams
  // never turn into a prompt.
  if (!streams) return false
  const shell = state.lastPrompt?.turn.parts[0]
  // Only a command without output takes it; a second output leaves the first in place.
  if (shell?.kind === 'shell' && shell.stdout === undefined) {
    const printed = (wanted: 'stdout' | 'stderr') =>
      capNotice(
        streams
          .filter(({ stream }) => stream === wanted)
          .map(stream => stream.text)
          .join('\n'),
      )
    shell.stdout = printed('stdout')
    shell.stderr = printed('stderr')
  }
  return true
}

function foldPromptBlocks(state: ClaudeParseState, record: JsonRecord, content: readonly unknown[]): void {
  const ts = timeOf(record)
  const { sdk, hosts, own, notices } = tamlinPrompt(record, content)
  // Host results are looked up in the whole content, because their header and end are positions in
  // it, not in own.
  for (const host of hosts) takeHostResult(state, record, content, host)
  for (const notice of notices) addNotice(state, ts, notice)

  const pieces: string[] = []
  const skills: TurnPart[] = []
  for (const block of own) {
    const text = blockText(block)
    if (text === undefined || takeNotification(state, text, ts)) continue
    const echo = claudeCommandEcho(text)
    if (echo) {
      pieces.push(echo.text)
      skills.push({ kind: 'skill', skill: echo.skill })
    } else if (!isCommandEntry(text.trim(), record)) {
      pieces.push(text)
    }
  }
  // Results go in before the prompt is pushed: takeToolResult sets the end time on the last turn
  // only if that is the assistant's.
  own.forEach((block, index) => {
    takeToolResult(state, record, asRecord(block), index)
  })

  const joined = pieces.join('\n')
  const prompt = sdk ? trimLineFeeds(joined) : joined
  const parts: TurnPart[] = claudeImages(record.uuid, own).map(picture => ({ kind: 'image', ...picture }))
  if (prompt.trim() !== '') parts.push({ kind: 'text', text: unwrapPastes(prompt) })
  // Pictures come first, then the text, then the skills that it names.
  if (parts.length > 0) pushPrompt(state, record, [...parts, ...skills])
}

/** A prompt that the person typed while the agent was working is written as an attachment. */
export function foldAttachment(state: ClaudeParseState, record: JsonRecord): void {
  const attachment = asRecord(record.attachment)
  const { type, commandMode, prompt, origin } = attachment
  if (typeof prompt !== 'string') return
  if (commandMode === 'task-notification') {
    takeNotification(state, prompt, timeOf(record))
    return
  }
  if (type !== 'queued_command' || commandMode !== 'prompt' || asRecord(origin).kind !== 'human') return
  const trimmed = prompt.trim()
  // The attachment is passed instead of the record because it holds the origin: with one set, a
  // text that begins with "<bash-std" stays a prompt.
  if (trimmed === '' || isCommandEntry(trimmed, attachment)) return
  // Pushed directly, so state.lastPrompt still points to the prompt that the agent was working on.
  state.turns.push({
    role: 'user',
    ts: timeOf(record),
    parts: [{ kind: 'text', text: unwrapPastes(prompt) }],
  })
}
