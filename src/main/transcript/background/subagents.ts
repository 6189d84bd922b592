/*
 * Lists a conversation's subagents from the files in its `subagents` folder. File names and
 * modification times choose the candidates, so only those are opened. For each, the description
 * file gives the title and the starting call, the transcript gives the first and last times, and
 * `records` from the parent transcript gives the end. A subagent counts as running unless an end
 * is recorded that is no older than its last line.
 */
import type { Stats } from 'node:fs'
import { join } from 'node:path'
import type { BackgroundTask } from '../../../shared/conversation/background-task'
import { readdirSync, statSync } from '../../disk/answering'
import { readBytes, readRecordFile, withRegularFile } from '../../disk/regular-file'
import { type TaskRecords, wordsOf } from './task-records'

const MAX_AGENTS = 200
const MAX_META_BYTES = 64 * 1024
/** How much of a subagent's transcript is read from its start and from its end. */
const SPAN_BYTES = 64 * 1024

const TRANSCRIPT = /^agent-([A-Za-z0-9_-]+)\.jsonl$/
/**
 * `matchAll` throws without the `g` flag.
 */
const TIMESTAMP = /"timestamp"\s*:\s*"([^"]*)"/g

/** The subagents whose transcripts lie beside their conversation's and changed since a time. */
export function subagentsOf(parentPath: string, records: TaskRecords, since: number): BackgroundTask[] {
  const folder = join(parentPath.replace(/\.jsonl$/, ''), 'subagents')
  return filesIn(folder)
    .flatMap(name => {
      const id = TRANSCRIPT.exec(name)?.[1]
      const status = id === undefined ? undefined : statusOf(join(folder, name))
      // The time check comes before the sort and the cut, so the newest 200 are kept and older
      // files are never read.
      return id !== undefined && status?.isFile() && status.mtimeMs >= since
        ? [{ id, changed: status.mtimeMs }]
        : []
    })
    .sort((a, b) => b.changed - a.changed)
    .slice(0, MAX_AGENTS)
    .flatMap(({ id }) => subagent(folder, id, records) ?? [])
}

function subagent(folder: string, id: string, records: TaskRecords): BackgroundTask | null {
  // No readable description means no entry, even if the transcript is there.
  const meta = readRecordFile(join(folder, `agent-${id}.meta.json`), MAX_META_BYTES)
  if (!meta) return null
  const { first, last } = agentSpan(join(folder, `agent-${id}.jsonl`))
  const recorded = records.agentEnd(id, wordsOf(meta.toolUseId))
  // An agent that wrote after its end was woken up again.
  const end = recorded && (last === null || last <= recorded.at) ? recorded : null
  const agent = wordsOf(meta.agentType) ?? null
  return {
    id,
    kind: 'agent',
    title: wordsOf(meta.description) ?? wordsOf(meta.name) ?? agent ?? id,
    agent,
    status: end?.status ?? 'running',
    startedAt: first === null ? null : new Date(first).toISOString(),
    endedAt: end && new Date(end.at).toISOString(),
  }
}

/** When a subagent began and when it last wrote, in milliseconds since the epoch. */
function agentSpan(path: string): { first: number | null; last: number | null } {
  // Reading two spans bounds the work: of a 100 KiB file, the end span starts at 36 KiB. In a file
  // of up to 64 KiB both spans cover everything.
  const span = withRegularFile(path, (file, { size }) => ({
    start: readBytes(file, 0, SPAN_BYTES).toString(),
    end: readBytes(file, Math.max(0, size - SPAN_BYTES), size).toString(),
  }))
  const first = timesIn(span?.start ?? '')[0]
  const times = timesIn(span?.end ?? '')
  // `Math.max` of nothing is `-Infinity`, so an empty list must become null.
  return { first: first ?? null, last: times.length > 0 ? Math.max(...times) : null }
}

function timesIn(text: string): number[] {
  // Unparsable times are removed because a single `NaN` would make the maximum `NaN`.
  return [...text.matchAll(TIMESTAMP)]
    .map(([, time]) => Date.parse(time!))
    .filter(time => !Number.isNaN(time))
}

/**
 * A conversation without the folder gives an empty list instead of an error.
 */
function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/**
 * A file may vanish after it was listed; it is then skipped.
 */
function statusOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}
