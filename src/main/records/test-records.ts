/*
 * Runs the record requests without a window. `registerRecordRequests` hands over its handlers,
 * which land in a map by name, and `ask` calls them from there as page 1. The store really writes
 * below `folder`, while the picker, notices, running programs and remote hosts are fakes. A test
 * steers these through the returned object, or reads from its mocks what was called.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { vi } from 'vitest'
import type { Caller, RequestAnswer, RequestArgs, RequestName } from '../../bridge/types'
import type { MessageBoxOptions } from '../../platform/dialogs'
import type { AppSettings } from '../../shared/records/settings'
import type { RemoteTarget } from '../../shared/records/workspaces'
import { type RecordRequestDeps, registerRecordRequests } from './requests'
import { openStore } from './store'

export type Records = ReturnType<typeof openRecords>

/** The record requests over a real store in `folder`, as a window would ask them. */
export function openRecords(folder: string) {
  const homeFolder = join(folder, 'home')
  const downloadsFolder = join(folder, 'Downloads')
  mkdirSync(homeFolder, { recursive: true })
  const file = join(folder, 'user-data', 'config.json')
  const store = openStore(file, downloadsFolder)

  const handlers = new Map<string, (caller: Caller, ...args: unknown[]) => unknown>()
  const records = {
    file,
    store,
    homeFolder,
    /** What the folder picker answers. */
    picked: null as string | null,
    forgetSession: vi.fn((_id: string) => {}),
    removeIfSpentEphemeral: vi.fn((_id: string) => {}),
    forgetWorkspace: vi.fn((_id: string) => {}),
    tell: vi.fn((_notice: MessageBoxOptions) => {}),
    /** By session, the processes of the programs in front. */
    programs: new Map<string, { pid: number }>(),
    applySessionStatusSetting: vi.fn((_settings: AppSettings) => {}),
    async ask<Name extends RequestName>(
      name: Name,
      ...args: RequestArgs<Name>
    ): Promise<RequestAnswer<Name>> {
      // A name without a handler throws here instead of answering. `await` lets handlers answer
      // directly or with a promise.
      return (await handlers.get(name)!({ pageId: 1 }, ...args)) as RequestAnswer<Name>
    },
  }

  const remoteHosts: RecordRequestDeps['remoteHosts'] = {
    // Id 'box' gives a host with a fixed account and 'off' a disabled one. Other ids are ignored:
    // `host` decides then, so a target with a host resolves to just that, and one without is
    // unknown.
    resolve({ hostId, host }) {
      if (hostId === 'box')
        return { ok: true, host: 'me@box', hostId: 'box', claudeAccount: { mode: 'fixed', name: 'team' } }
      if (hostId === 'off') return { ok: false, error: 'host_disabled' }
      return typeof host === 'string' ? { ok: true, host } : { ok: false, error: 'unknown_host' }
    },
    // A host that begins with a dash would pass for an option on a command line, so it has no
    // normal form.
    normalizeTarget: target =>
      (target as RemoteTarget).host.startsWith('-') ? null : (target as RemoteTarget),
    // Reads the store at each call, so sessions that a test adds later count too. Sessions on
    // other hosts or without tmux add nothing.
    tmuxHeld: host =>
      store
        .get('workspaces')!
        .flatMap(workspace => workspace.sessions)
        .flatMap(({ remote }) => (remote?.host === host && remote.tmux ? [remote.tmux] : [])),
    claudeAccountFor: async choice =>
      choice?.mode === 'fixed' ? { via: 'fixed', name: choice.name } : undefined,
  }
  registerRecordRequests(
    {
      // The handlers take different arguments, and the cast lets them share one map.
      handle: (name, handler) => void handlers.set(name, handler as never),
      listen: () => {},
    },
    {
      store,
      homeFolder,
      downloadsFolder,
      // Reads `picked` at each request, so a test can change the answer between two of them.
      pickFolder: async () => records.picked,
      sessionRemoval: records,
      checklists: records,
      remoteHosts,
      startCommands: {
        aliasesLoaded: async () => {},
        opensInChat: template => template.openIn === 'chat',
        startsAgent: () => false,
      },
      applySessionStatusSetting: records.applySessionStatusSetting,
      tell: records.tell,
      readPrograms: async () => records.programs,
    },
  )
  return records
}
