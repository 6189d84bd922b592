import * as z from 'zod/mini'
import type { NoticeName, RequestName } from '../bridge/types'

const textUpTo = (length: number) => z.string().check(z.maxLength(length))
const id = textUpTo(200)
const ids = z.array(id).check(z.maxLength(10_000))
const name = textUpTo(500)
const path = textUpTo(5000)
/** A command, a memo's page. */
const longText = textUpTo(1_000_000)
const flag = z.boolean()
const number = z.number()

/** What a page leaves out arrives as null. */
const maybe = z.nullish

/** Keeps fields that are not named here, which may be a later version's. */
const record = (fields: Record<string, z.ZodMiniType> = {}) =>
  z.looseObject(fields).check(z.refine(value => JSON.stringify(value).length <= 1_000_000))

/** More of them than a handler knows change nothing. */
const args = (...shapes: [z.ZodMiniType, ...z.ZodMiniType[]]) => z.tuple(shapes, z.unknown())

/**
 * What the pages may send to be stored, or to be passed on to other windows, where no handler looks by itself. The store
 * refuses what it couldn't read again; this refuses what nobody means to keep.
 */
const INPUTS: { readonly [Name in RequestName | NoticeName]?: z.ZodMiniType } = {
  addSession: args(id, name, maybe(name), maybe(longText), maybe(name), maybe(id), maybe(record())),
  addWorktreeWorkspace: args(id, name),
  renameSession: args(id, id, name),
  reorderSessions: args(id, ids),
  updateSessionMemo: args(id, id, longText, maybe(z.array(longText).check(z.maxLength(1000)))),
  reorderWorkspaces: args(ids),
  moveWorkspaceToFolder: args(id, maybe(id)),
  setSessionLabels: args(id, record()),
  createFolder: args(name),
  renameFolder: args(id, name),
  setFoldersExpanded: args(ids, flag),
  reorderFolders: args(ids),
  updateSessionCliInfo: args(id, id, id, name, maybe(longText)),

  saveSettings: args(record()),
  saveTemplates: args(z.array(record()).check(z.maxLength(1000))),
  setControlApi: args(record({ enabled: flag, port: number, aiFolderName: name })),
  setHookIntegration: args(record({ enabled: flag })),
  setUsageAlerts: args(
    record({ enabled: flag, claudeThresholdPercent: number, codexThresholdPercent: number }),
  ),
  setLoopConfig: args(
    record({
      countMode: z.enum(['settle', 'start']),
      debounceMs: number,
      stoppedIdleMs: maybe(number),
      customPattern: maybe(path),
    }),
  ),

  openFullscreenTerminal: args(ids),
  syncGridSessions: args(ids),
  setOnScreenSessions: args(ids),
}

/** Fails with a sentence where a page sends what can't be used. */
export function checkPageInput(name: RequestName | NoticeName, args: readonly unknown[]): void {
  const problem = INPUTS[name]?.safeParse(args).error?.issues[0]
  if (!problem) return
  // The one check of our own is that of a record's size.
  const isTooLong = problem.code === 'too_big' || problem.code === 'custom'
  throw new TypeError(isTooLong ? 'That is too long to be kept.' : 'That has the wrong form to be used.')
}
