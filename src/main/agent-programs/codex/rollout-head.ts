import { open } from 'node:fs/promises'
import { realPath } from '../../disk/paths'

const HEAD_BYTES = 8 * 1024
const CONVERSATION_ORIGINATORS = new Set(['codex-tui', 'codex_cli_rs', 'codex_vscode'])
const CONVERSATION_SOURCES = new Set(['cli', 'vscode'])

/** What the first record of a Codex conversation's file says. */
export interface CodexRolloutMeta {
  id: string
  cwd: string
  startedAt: number
  file: string
}

/** Null for a file that holds no conversation of a person, or whose head cannot be read. Its folder's links are resolved. */
export async function readCodexRolloutMeta(file: string): Promise<CodexRolloutMeta | null> {
  const meta = await readMeta(file)
  return meta === 'incomplete' ? null : meta
}

/** As `readCodexRolloutMeta`, but tells a first line that is still being written: that file is worth another look. */
export async function readMeta(file: string): Promise<CodexRolloutMeta | null | 'incomplete'> {
  const head = await readHead(file).catch(() => null)
  if (!head) return null
  const text = head.toString('utf8')
  const meta = parseCodexRolloutHead(text, file)
  if (meta) return { ...meta, cwd: await realPath(meta.cwd) }
  return text.includes('\n') || head.length === HEAD_BYTES ? null : 'incomplete'
}

async function readHead(file: string): Promise<Buffer> {
  const handle = await open(file, 'r')
  try {
    const { bytesRead, buffer } = await handle.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await handle.close()
  }
}

/**
 * Reads the head by pattern, not as JSON: the first line also carries the agent's instructions and is often
 * longer than the head.
 */
export function parseCodexRolloutHead(text: string, file: string): CodexRolloutMeta | null {
  if (!/"type"\s*:\s*"session_meta"/.test(text)) return null

  const source = /"source"\s*:\s*("[^"]*"|[^,}]*)/.exec(text)?.[1]?.trim()
  if (source !== undefined && !(source.startsWith('"') && CONVERSATION_SOURCES.has(source.slice(1, -1)))) {
    return null
  }
  const originator = /"originator"\s*:\s*"([^"]*)"/.exec(text)?.[1]
  if (originator !== undefined && !CONVERSATION_ORIGINATORS.has(originator)) return null

  const id = /"id"\s*:\s*"([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})"/i.exec(text)?.[1]
  const cwd = /"cwd"\s*:\s*("(?:[^"\\]|\\.)*")/.exec(text)?.[1]
  const timestamp = /"payload"\s*:\s*\{[^}]*?"timestamp"\s*:\s*"([^"]*)"/.exec(text)?.[1]
  const startedAt = Date.parse(timestamp ?? '')
  if (!id || !cwd || Number.isNaN(startedAt)) return null
  try {
    return { id, cwd: JSON.parse(cwd), startedAt, file }
  } catch {
    return null
  }
}
