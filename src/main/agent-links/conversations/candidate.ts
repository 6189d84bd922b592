import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { basename } from 'node:path'
import type { AgentConversationItem } from '../../../shared/agent-conversations'
import type { CommandAgent } from '../../../shared/commands/agent-flags'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { CONVERSATION_ID } from '../../../shared/conversation-ids'
import { maskSecretLines } from '../../../shared/mask-secrets'
import { parseCodexRolloutHead } from '../../agent-programs/codex/rollout-head'
import { beginning } from '../../beginning'
import { type JsonRecord, parseRecord } from '../../disk/json-record'
import { realPath } from '../../disk/paths'
import { createClaudeTranscriptParser } from '../../transcript/claude/parser'
import { createCodexTranscriptParser } from '../../transcript/codex/parser'
import type { RecordParser } from '../../transcript/parser'

/** Most conversations say within the first of these how they began. */
const CHUNK_BYTES = 64 * 1024
/** A first message may hold pictures, each of several megabytes. */
const SEARCHED_BYTES = 32 * 1024 * 1024
/** Holds the part of a rollout's first line that says where it ran. */
const CODEX_HEADER = 8 * 1024
const FIRST_MESSAGE_CHARS = 200
/** A message can be a pasted log, and only its beginning is shown. */
const SEARCHED_CHARS = 8 * 1024
const LINE_FEED = 10

/** A conversation as the beginning of its file tells it. */
export interface ConversationCandidate extends Omit<AgentConversationItem, 'startedHere' | 'linkedTo'> {
  cwd: string
}

type Beginning = Pick<ConversationCandidate, 'id' | 'cwd' | 'startedAt' | 'firstMessage'>

/**
 * Null for a file that cannot be read or in which no person said anything, and for a Codex conversation that ran
 * elsewhere than in `targetCwd`, a path without links.
 */
export async function readCandidate(
  file: string,
  agent: CommandAgent,
  targetCwd?: string,
): Promise<ConversationCandidate | null> {
  let handle: FileHandle | undefined
  try {
    // Neither a link is followed nor a named pipe waited on.
    handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
    const status = await handle.stat()
    if (!status.isFile()) return null
    const beginning = await BEGINNINGS[agent](handle, file, targetCwd)
    if (!beginning || !CONVERSATION_ID.test(beginning.id) || !beginning.cwd) return null
    return { agent, ...beginning, updatedAt: status.mtime.getTime(), bytes: status.size }
  } catch {
    return null
  } finally {
    await handle?.close()
  }
}

async function codexBeginning(
  handle: FileHandle,
  file: string,
  targetCwd?: string,
): Promise<Beginning | null> {
  const origin = parseCodexRolloutHead((await read(handle, 0, CODEX_HEADER)).toString(), file)
  const cwd = origin && (await realPath(origin.cwd))
  if (!cwd || (targetCwd !== undefined && cwd !== targetCwd)) return null
  const firstMessage = await findFirstMessage(handle, createCodexTranscriptParser())
  const { id, startedAt } = origin
  return firstMessage === null ? null : { id, cwd, startedAt, firstMessage }
}

async function claudeBeginning(handle: FileHandle, file: string): Promise<Beginning | null> {
  let first: JsonRecord | undefined
  const firstMessage = await findFirstMessage(handle, createClaudeTranscriptParser(), record => {
    if (typeof record.cwd === 'string') first ??= record
  })
  const startedAt = Date.parse(String(first?.timestamp))
  if (!first || firstMessage === null || Number.isNaN(startedAt)) return null
  return { id: basename(file, '.jsonl'), cwd: first.cwd as string, startedAt, firstMessage }
}

const BEGINNINGS = { claude: claudeBeginning, codex: codexBeginning } satisfies Record<CommandAgent, unknown>

/** Reads on until a person says something in words; null when nobody does as far as is searched. */
async function findFirstMessage(
  handle: FileHandle,
  parser: RecordParser,
  see?: (record: JsonRecord) => void,
): Promise<string | null> {
  let nextLook = 0
  for await (const { records, end } of recordsIn(handle)) {
    for (const record of records) {
      see?.(record)
      parser.take(record)
    }
    if (end < nextLook) continue
    const message = firstWords(parser.snapshot())
    if (message !== null) return message
    // Each look takes longer than the one before.
    nextLook = 2 * end
  }
  return firstWords(parser.snapshot())
}

/** The records of a file's whole lines, some at a time. The last line may be half written. */
async function* recordsIn(handle: FileHandle): AsyncGenerator<{ records: JsonRecord[]; end: number }> {
  let begun: Buffer[] = []
  for (let end = 0; end < SEARCHED_BYTES; ) {
    const bytes = await read(handle, end, end + CHUNK_BYTES)
    if (bytes.length === 0) return
    end += bytes.length
    const linesEnd = bytes.lastIndexOf(LINE_FEED) + 1
    if (linesEnd === 0) {
      begun.push(bytes)
      continue
    }
    const lines = Buffer.concat([...begun, bytes.subarray(0, linesEnd)]).toString()
    begun = [bytes.subarray(linesEnd)]
    yield {
      records: lines
        .split('\n')
        .map(parseRecord)
        .filter(record => record !== null),
      end,
    }
  }
}

async function read(handle: FileHandle, start: number, end: number): Promise<Buffer> {
  const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(end - start), 0, end - start, start)
  return buffer.subarray(0, bytesRead)
}

/** What the person said first, on one line. */
function firstWords(turns: readonly ConversationTurn[]): string | null {
  const message = turns
    .filter(turn => turn.role === 'user')
    .map(turn => turn.parts.flatMap(part => (part.kind === 'text' ? [part.text] : [])))
    .map(texts => texts.join('\n').trim())
    .find(text => text !== '')
  if (message === undefined) return null
  // Without the word at the cut: half a secret wouldn't be recognised as one.
  const start =
    message.length <= SEARCHED_CHARS ? message : message.slice(0, SEARCHED_CHARS).replace(/\s\S*$/, '')
  const { lines } = maskSecretLines(start.split('\n'))
  return beginning(lines.join(' ').replace(/\s+/g, ' ').trim(), FIRST_MESSAGE_CHARS)
}
