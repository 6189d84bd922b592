/*
 * Turns a conversation's recorded parts into short texts and links for display. One path sorts
 * parts into kinds and counts them, another turns two timestamps into a duration, and a third
 * gathers the addresses of published pages from tool output. The functions keep no state between
 * calls and work only from their arguments.
 */
import { readToolInput } from '../../../../shared/conversation/tool-input'
import type { ConversationTurn, TurnPart } from '../../../../shared/conversation/turns'
import {
  CATEGORY_LABEL,
  categorize,
  isTodoTool,
  type ToolCategory,
} from '../../../../shared/conversation/work'

const CATEGORIES = Object.keys(CATEGORY_LABEL) as ToolCategory[]

/** What was done, by kind: "1 skill · 3 edits · 1 command". Plans don't count. */
export function workSummary(parts: readonly TurnPart[]): string {
  const kinds = parts.map(countedAs)
  return (['skill', ...CATEGORIES] as const)
    .flatMap(kind => {
      // Kinds with a count of zero return an empty array, which flatMap drops, so no "0 edits"
      // appears and no stray separator is left.
      const count = kinds.filter(one => one === kind).length
      const [one, several] = kind === 'skill' ? ['skill', 'skills'] : CATEGORY_LABEL[kind]
      return count > 0 ? `${count} ${count === 1 ? one : several}` : []
    })
    .join(' · ')
}

/**
 * Null matches no kind, so such parts vanish from the summary. The skill check comes before the
 * tool's name is looked at: a tool part that carries a skill counts as a skill whatever the tool
 * is called.
 */
function countedAs(part: TurnPart): ToolCategory | 'skill' | null {
  if (part.kind === 'skill') return 'skill'
  if (part.kind !== 'tool') return null
  if (part.skill) return 'skill'
  return isTodoTool(part.name) ? null : categorize(part.name)
}

/** How long finished work took: "59s", "1m 5s", "2m", "1h 0m". Null when its times don't tell. */
export function formatWorkDuration(startTs: string | null, endTs: string | undefined): string | null {
  const ms = Date.parse(endTs ?? '') - Date.parse(startTs ?? '')
  // Written as a negation so that NaN fails too: a missing or unreadable time gives NaN, and an
  // end before the start gives a negative number.
  if (!(ms >= 0)) return null
  // Rounding comes before the split into minutes, so 59,600 ms becomes 60 seconds and reads "1m",
  // not "60s".
  const seconds = Math.round(ms / 1000)
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return `${seconds}s`
  if (minutes >= 60) return `${Math.floor(minutes / 60)}h ${minutes % 60}m`
  return seconds % 60 === 0 ? `${minutes}m` : `${minutes}m ${seconds % 60}s`
}

const PUBLISHED = /https:\/\/claude\.ai\/(?:code\/)?artifact\/[\w-]+/

/** The pages that a conversation published, the newest turn's first. */
export function artifactLinks(turns: readonly ConversationTurn[]): { url: string; title: string }[] {
  // A Map keeps the order of insertion, and the turns are walked from the newest back. A page
  // published again in a later turn therefore keeps its later place and title; the older entry is
  // skipped.
  const links = new Map<string, string>()
  for (const { parts } of turns.toReversed()) {
    for (const part of parts) {
      if (part.kind !== 'tool' || part.name !== 'Artifact' || part.error) continue
      const [url] = PUBLISHED.exec(part.output) ?? []
      if (url && !links.has(url)) links.set(url, pageTitle(readToolInput(part)) || url)
    }
  }
  return [...links].map(([url, title]) => ({ url, title }))
}

/**
 * Prefers the title that was given, then the file's name: "/a/report.html" gives "report.html". A
 * path without a slash is used whole, since lastIndexOf gives -1 and the slice starts at 0. An
 * empty result makes the caller show the address.
 */
function pageTitle({ title, file_path: path }: Record<string, unknown>): string {
  if (typeof title === 'string' && title.trim() !== '') return title.trim()
  return typeof path === 'string' ? path.slice(path.lastIndexOf('/') + 1) : ''
}
