import { nestedWorktreeIds, type SidebarChoices } from '../../../../shared/organisation/sidebar-order'
import { findWorkspace } from '../../../../shared/records/lists'
import type { AppSettings } from '../../../../shared/records/settings'
import { changeModel, readModel } from '../model'
import { handleSelect } from '../select-session'
import { refreshWorkspacesFromStore } from './workspaces'

let lastWrite: Promise<unknown> = Promise.resolve()

/** One change at a time, or two could start from the same copy. The caller hears of a failure; the next goes ahead. */
function inTurn<Answer>(write: () => Promise<Answer>): Promise<Answer> {
  const written = lastWrite.then(write)
  lastWrite = written.catch(() => undefined)
  return written
}

/**
 * Changes the stored settings, starting from what is stored now: another window, the phone or an agent may have
 * changed other keys since this window read them.
 */
export const changeSettings = (change: (stored: AppSettings) => AppSettings): Promise<AppSettings> =>
  inTurn(async () => {
    const settings = change(await window.api.getSettings())
    await window.api.saveSettings(settings)
    changeModel({ settings })
    return settings
  })

/** For a part of the settings with a request of its own, which stores it and puts it into force. */
export const storeAtOnce = <Answer>(
  part: Partial<AppSettings>,
  send: () => Promise<Answer>,
): Promise<Answer> =>
  inTurn(async () => {
    const answer = await send()
    changeModel(({ settings }) => ({ settings: { ...settings, ...part } }))
    return answer
  })

/** The home workspace was changed, and the list of workspaces doesn't show it yet. */
let isHomeOutdated = false

/** Saves what was edited in a copy of the settings; `opened` is that copy as the editing began. */
export async function handleSaveSettings(
  edited: AppSettings,
  opened: AppSettings = readModel().settings,
): Promise<void> {
  const before = readModel().settings
  const after = await changeSettings(stored => withEdits(stored, opened, edited))

  const isHidden = (key: keyof SidebarChoices) => (before[key] ?? true) && !(after[key] ?? true)
  const { workspaces, activeWorkspaceId } = readModel()
  const active = findWorkspace(workspaces, activeWorkspaceId)
  if (
    (active?.isPlayground && isHidden('showPlayground')) ||
    (active?.isHome && isHidden('showHomeWorkspace'))
  ) {
    changeModel({ activeWorkspaceId: null, activeSessionId: null })
  }
  if (active && isHidden('showWorktrees') && nestedWorktreeIds(workspaces).has(active.id)) {
    const parent = findWorkspace(workspaces, active.parentWorkspaceId ?? null)
    const session = parent?.sessions[0]
    if (parent && session) handleSelect(parent, session)
    else changeModel({ activeWorkspaceId: null, activeSessionId: null })
  }

  const homeOf = (settings: AppSettings) =>
    JSON.stringify([settings.showHomeWorkspace ?? true, settings.homeWorkspacePath ?? ''])
  isHomeOutdated ||= homeOf(before) !== homeOf(after)
  if (isHomeOutdated) {
    console.log('[Settings] Home workspace settings changed, reloading workspaces...')
    await refreshWorkspacesFromStore()
    isHomeOutdated = false
  }
}

/** By what loops are counted is in force at once, and was not saved unless the main process says so. */
export async function saveLoopDetection(edited: AppSettings, opened: AppSettings): Promise<void> {
  const { loopDetection } = edited
  if (!loopDetection || JSON.stringify(loopDetection) === JSON.stringify(opened.loopDetection)) return
  const answer = await storeAtOnce({ loopDetection }, () => window.api.setLoopConfig(loopDetection))
  if (!answer.success) throw new Error(answer.error)
}

/** What is stored, with what differs between `opened` and `edited` changed and nothing else, also within a group. */
function withEdits<Values extends object>(stored: Values, opened: Values, edited: Values): Values {
  const before = new Map<string, unknown>(Object.entries(opened))
  const after = new Map<string, unknown>(Object.entries(edited))
  const merged = new Map<string, unknown>(Object.entries(stored))
  for (const key of new Set([...before.keys(), ...after.keys()])) {
    const [kept, was, value] = [merged.get(key), before.get(key), after.get(key)]
    if (JSON.stringify(was) === JSON.stringify(value)) continue
    if (value === undefined) merged.delete(key)
    else if (isGroup(kept) && isGroup(was) && isGroup(value)) merged.set(key, withEdits(kept, was, value))
    else merged.set(key, value)
  }
  return Object.fromEntries(merged) as Values
}

const isGroup = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
