import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { basename } from 'node:path'
import type { AgentConversationItem } from '../../../shared/agent-conversations'
import type { CommandAgent } from '../../../shared/commands/agent-flags'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { CONVERSATION_ID } from '../../../shared/conversation-ids'
import { maskSecretLines } from '../../../shared/mask-secrets'
import { beginning } from '../../transcript/beginning'
import { createClaudeTranscriptParser } from '../../transcript/claude/parser'
import { createCodexTranscriptParser } from '../../transcript/codex/parser'
import { parseRecord } from '../../transcript/json-record'
import { parseCodexRolloutHead } from '../codex/rollout-head'

const CLAUDE_HEAD = 64 * 1024
const CODEX_HEAD = 512 * 1024
/** Holds the part of a rollout's first line that says where it ran. */
const CODEX_HEADER = 8 * 1024
const FIRST_MESSAGE_CHARS = 200
/** A message can be a pasted log, and only its beginning is shown. */
const SEARCHED_CHARS = 8 * 1024
const LINE_FEED = 10

/** A conversation as the head of its file tells it. */
export interface ConversationCandidate extends Omit<AgentConversationItem, 'startedHere' | 'linkedTo'> {
  cwd: string
}

type Origin = Pick<ConversationCandidate, 'id' | 'cwd' | 'startedAt'>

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
    const head = agent === 'codex' ? await codexHead(handle, file, targetCwd) : await claudeHead(handle, file)
    if (!head || !CONVERSATION_ID.test(head.origin.id) || !head.origin.cwd) return null
    const firstMessage = firstWords(head.turns)
    if (firstMessage === null) return null
    return { agent, ...head.origin, updatedAt: status.mtime.getTime(), bytes: status.size, firstMessage }
  } catch {
    return null
  } finally {
    await handle?.close()
  }
}

interface Head {
  origin: Origin
  turns: ConversationTurn[]
}

async function codexHead(handle: FileHandle, file: string, targetCwd?: string): Promise<Head | null> {
  const header = await read(handle, 0, CODEX_HEADER)
  const origin = parseCodexRolloutHead(header.toString(), file)
  if (!origin || (targetCwd !== undefined && origin.cwd !== targetCwd)) return null
  const rest = await read(handle, header.length, CODEX_HEAD)
  const parser = createCodexTranscriptParser()
  parser.write(wholeLines(Buffer.concat([header, rest])))
  const { id, cwd, startedAt } = origin
  return { origin: { id, cwd, startedAt }, turns: parser.snapshot() }
}

async function claudeHead(handle: FileHandle, file: string): Promise<Head | null> {
  const text = wholeLines(await read(handle, 0, CLAUDE_HEAD))
  const records = text.split('\n').map(parseRecord)
  const first = records.find(record => typeof record?.cwd === 'string')
  const startedAt = Date.parse(String(first?.timestamp))
  if (!first || Number.isNaN(startedAt)) return null
  const parser = createClaudeTranscriptParser()
  for (const record of records) if (record) parser.take(record)
  const id = basename(file, '.jsonl')
  return { origin: { id, cwd: first.cwd as string, startedAt }, turns: parser.snapshot() }
}

async function read(handle: FileHandle, start: number, end: number): Promise<Buffer> {
  const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(end - start), 0, end - start, start)
  return buffer.subarray(0, bytesRead)
}

/** The last line may be half written, or cut off by the limit. */
function wholeLines(head: Buffer): string {
  return head.toString('utf8', 0, head.lastIndexOf(LINE_FEED) + 1)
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
