import { basename, join, relative, sep } from 'node:path'
import type { Steps } from '../../disk/steps'
import { foldersWithFiles } from '../../disk/walk'

/*
 * Codex keeps a conversation in files that it calls rollouts, in a folder for each year, month and day. Their names
 * begin with the time and end with the conversation's id.
 */

export function codexHome(env: NodeJS.ProcessEnv, home: string): string {
  return env['CODEX_HOME'] || join(home, '.codex')
}

const rolloutFolders = (codexHome: string) => foldersWithFiles(join(codexHome, 'sessions'), 3)
const isRollout = (name: string) => name.toLowerCase().endsWith('.jsonl')

/** Every rollout that there is. */
export function* allRollouts(codexHome: string): Steps<string[]> {
  const rollouts: string[] = []
  for (const { folder, names } of rolloutFolders(codexHome)) {
    for (const name of names) if (isRollout(name)) rollouts.push(join(folder, name))
    // Once for each month, in whose own folder no files lie.
    if (names.length === 0) yield
  }
  return rollouts
}

interface RolloutDay {
  /** The day's local midnight. */
  date: number
  /** The latest first. */
  rollouts: string[]
}

/** The rollouts day by day, the latest first. */
export function* rolloutDays(codexHome: string): Generator<RolloutDay> {
  for (const { folder, names } of rolloutFolders(codexHome)) {
    const [year, month, day] = relative(join(codexHome, 'sessions'), folder).split(sep).map(Number)
    const date = new Date(year!, month! - 1, day).getTime()
    if (Number.isNaN(date)) continue
    yield { date, rollouts: names.filter(isRollout).map(name => join(folder, name)) }
  }
}

/** The day folders in which a rollout of that time may lie: Codex goes by local time, and one may begin at midnight. */
export function dayFolders(codexHome: string, time: number): string[] {
  return [-1, 0, 1].map(days => {
    const date = new Date(time)
    date.setDate(date.getDate() + days)
    const parts = [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    return join(codexHome, 'sessions', ...parts.map(part => String(part).padStart(2, '0')))
  })
}

/** The files of one thread, oldest first. */
export function rolloutsOf(rollouts: readonly string[], id: string): string[] {
  return rollouts
    .filter(path => isRolloutOf(basename(path), id))
    .sort((one, other) => basename(one).localeCompare(basename(other)))
}

/** Whether a rollout file's name says that it belongs to a thread. Codex may put "_" and more behind the id. */
export function isRolloutOf(name: string, id: string): boolean {
  const file = name.toLowerCase()
  const thread = id.toLowerCase()
  return file.endsWith(`-${thread}.jsonl`) || file.includes(`-${thread}_`)
}

const ROLLOUT_ID = /-(?=([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})(?:_.*)?\.jsonl$)/gi

/** The ids of all conversations, in lower case; null where a folder could not be read. */
export function codexConversations(codexHome: string): ReadonlySet<string> | null {
  const folders = [...rolloutFolders(codexHome)]
  if (!folders.every(({ complete }) => complete)) return null
  const names = folders.flatMap(folder => folder.names)
  return new Set(names.flatMap(name => [...name.matchAll(ROLLOUT_ID)].map(match => match[1]!.toLowerCase())))
}
