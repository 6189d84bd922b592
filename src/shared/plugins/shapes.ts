/*
 * Builds the schema for stored plugins from the inside out: a source sits in a record, and records
 * sit in the list.
 */
import * as z from 'zod/mini'
import { storedRecord } from '../stored-record'
import { PLUGIN_ID } from './manifest'
import type { PluginRecord, PluginSource, StoredPlugins } from './plugins'

/* What stored plugins must look like to be used. */

const text = z.string().check(z.minLength(1))

/**
 * `kind` picks the shape; loose objects keep keys that they don't know.
 */
const source: z.ZodMiniType<PluginSource> = z.discriminatedUnion('kind', [
  z.looseObject({ kind: z.literal('folder'), path: text }),
  z.looseObject({ kind: z.literal('github'), repo: text, commit: text }),
])

const record = storedRecord<PluginRecord>({
  id: text.check(z.regex(PLUGIN_ID)),
  source,
  dir: text,
  enabled: z._default(z.boolean(), false),
  crash: z.optional(z.string()),
  installedAt: z._default(z.number(), 0),
})

/**
 * Without `enabled` plugins count as off, and a missing list is empty.
 */
export const PLUGINS = storedRecord<StoredPlugins>({
  enabled: z._default(z.boolean(), false),
  list: z._default(z.array(record), []),
})
