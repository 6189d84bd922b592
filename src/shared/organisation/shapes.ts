/*
 * Builds the schemas for stored relations, folders, inbox requests, checklists and lists of
 * session ids. The records are put together from a few small checks, and the exports wrap them in
 * arrays.
 */
import * as z from 'zod/mini'
import { storedRecord } from '../stored-record'
import type { Checklist, ChecklistItem } from './checklists'
import { INBOX_KINDS, type InboxRequest } from './inbox'
import type { SessionRelation } from './relations'
import type { SessionFolder } from './session-folders'

/* What the stored records that organise sessions must look like to be used. */

const text = z.string()
/**
 * Names, titles and a request's text use it too, so they can't be empty either.
 */
const id = text.check(z.minLength(1))
const time = z.number()

const relation = storedRecord<SessionRelation>({
  from: id,
  to: id,
  kind: z.enum(['opened', 'manual', 'connected']),
  at: time,
  anchor: z.optional(z.looseObject({ turnTs: z.nullable(text), turnIndex: z.optional(z.number()) })),
  source: z.optional(z.literal('api')),
  dismissed: z.optional(z.literal(true)),
}).check(z.refine(({ from, to }) => from !== to))

/**
 * A default fills in only for a missing field; a value of the wrong type still fails its check.
 */
const folder = storedRecord<SessionFolder>({
  id,
  name: id,
  isExpanded: z._default(z.boolean(), true),
  createdAt: z._default(time, 0),
})

const request = storedRecord<InboxRequest>({
  id,
  sessionId: id,
  kind: z._default(z.enum(INBOX_KINDS), 'other'),
  text: id,
  url: z.optional(text),
  at: time,
  createdAt: time,
  readAt: z.optional(time),
  client: z._default(text, ''),
})

/**
 * The title must not be empty, but an item's text may be: there `text` is the plain string check.
 */
const checklist = storedRecord<Checklist>({
  id,
  title: id,
  workspaceId: z.optional(text),
  due: z.optional(text),
  items: z.array(
    storedRecord<ChecklistItem>({ id, text, createdAt: z._default(time, 0), doneAt: z.optional(time) }),
  ),
  createdAt: z._default(time, 0),
  updatedAt: z._default(time, 0),
  client: z._default(text, ''),
  createdBy: z.optional(text),
})

export const SESSION_RELATIONS = z.array(relation)
export const SESSION_FOLDERS = z.array(folder)
export const INBOX_REQUESTS = z.array(request)
export const CHECKLISTS = z.array(checklist)
export const SESSION_IDS = z.array(id)
