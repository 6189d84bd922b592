/*
 * Zod shapes that decide whether stored jobs, runs and loops can be used. Small shared shapes
 * build the record shapes, which the exported arrays then wrap. A missing field with a fallback is
 * filled in, while a value of the wrong type still fails, and one bad record fails the parse of
 * its whole array.
 */
import * as z from 'zod/mini'
import { AGENT_KINDS } from '../agents'
import { storedRecord } from '../stored-record'
import type { AutocronJob, AutocronRun, RunConversation } from './jobs'
import type { LoopProject, LoopSession } from './loops'
import { DEFAULT_MISSED, MISSED_POLICIES, type MissedRunSetting } from './missed-runs'

/* What stored scheduled prompts and loops must look like to be used. */

const text = z.string()
/**
 * Also used for names, prompts and paths that must not be empty; a single blank passes.
 */
const id = text.check(z.minLength(1))
const time = z.number()
const fallback = z._default

/**
 * The fallback for `missed` replaces only an absent setting: without one a job gets "once" within
 * 360 minutes, but `{ policy: 'skip' }` alone fails for want of `withinMinutes`.
 */
const job = storedRecord<AutocronJob>({
  id,
  name: id,
  enabled: z.boolean(),
  schedule: text,
  mode: z.enum(['new', 'attach']),
  agent: z.optional(text),
  template: z.optional(text),
  cwd: z.optional(text),
  loopProjectId: z.optional(text),
  prompt: id,
  missed: fallback(
    storedRecord<MissedRunSetting>({ policy: z.enum(MISSED_POLICIES), withinMinutes: z.number() }),
    {
      ...DEFAULT_MISSED,
    },
  ),
  createdAt: time,
  updatedAt: fallback(time, 0),
  // Without its creator it may have come from anybody.
  createdBy: fallback(text, 'api'),
})

/**
 * A conversation may be absent, but one with another agent fails the whole run.
 */
const run = storedRecord<AutocronRun>({
  id,
  cronId: id,
  plannedAt: time,
  at: time,
  trigger: z.enum(['scheduled', 'manual', 'caught-up']),
  status: z.enum(['starting', 'started', 'failed', 'missed']),
  missedCount: fallback(z.number(), 0),
  note: z.optional(text),
  sessionId: z.optional(text),
  restsSince: z.optional(time),
  closedAt: z.optional(time),
  conversation: z.optional(
    storedRecord<RunConversation>({
      agent: z.enum(['claude', 'codex']),
      id,
      cwd: text,
      name: text,
      command: z.optional(text),
    }),
  ),
})

const loopProject = storedRecord<LoopProject>({
  id,
  name: text,
  path: id,
  sourceWorkspaceId: text,
  createdAt: fallback(time, 0),
})

const loopSession = storedRecord<LoopSession>({
  id,
  loopProjectId: id,
  terminalId: id,
  cliToolName: fallback(z.enum(AGENT_KINDS), 'claude'),
  status: fallback(z.enum(['running', 'ready', 'stopped']), 'ready'),
  statusSince: fallback(time, 0),
  loopCount: fallback(z.number(), 0),
  lastLoopAt: fallback(z.nullable(time), null),
  recentLoops: fallback(z.array(z.looseObject({ index: z.number(), at: time })), []),
  startedAt: fallback(time, 0),
  cliSessionId: z.optional(text),
})

export const AUTOCRONS = z.array(job)
export const AUTOCRON_RUNS = z.array(run)
/**
 * Times by non-empty key, not a list.
 */
export const CHECKED_TIMES = z.record(id, time)
export const LOOP_PROJECTS = z.array(loopProject)
export const LOOP_SESSIONS = z.array(loopSession)
