import { cleanLine } from '../text/clean-line'

/** Times are in milliseconds. */
export interface ChecklistItem {
  id: string
  text: string
  createdAt: number
  /** Only while it is checked. */
  doneAt?: number
}

/** A list of things to do. It belongs to no session. */
export interface Checklist {
  id: string
  title: string
  /** The project that it is about. */
  workspaceId?: string
  /** A day as "2026-03-07". */
  due?: string
  items: ChecklistItem[]
  createdAt: number
  updatedAt: number
  /** Who made it: "app" for a window. */
  client: string
  /** The session that made it. */
  createdBy?: string
}

export const CHECKLISTS_MAX = 100
export const CHECKLIST_ITEMS_MAX = 100
export const CHECKLIST_TEXT_MAX = 200

/** Titles, items and whatever names a title are cleaned alike. */
export const cleanText = (text: string): string => cleanLine(text, CHECKLIST_TEXT_MAX)

/** Without items there is nothing that could be complete. */
export const isComplete = ({ items }: Checklist): boolean =>
  items.length > 0 && items.every(item => item.doneAt !== undefined)

const completedAt = ({ items }: Checklist): number => Math.max(0, ...items.map(item => item.doneAt ?? 0))

/** Open ones first, by the day they are due and then by age; then the complete ones, the latest first. */
export function compareChecklists(a: Checklist, b: Checklist): number {
  const isDone = isComplete(a)
  if (isDone !== isComplete(b)) return isDone ? 1 : -1
  if (isDone) return completedAt(b) - completedAt(a)
  if (a.due === b.due) return a.createdAt - b.createdAt
  if (!a.due || !b.due) return a.due ? -1 : 1
  return a.due < b.due ? -1 : 1
}

export const DUE_PATTERN = /^(\d{4})-(\d{2})-(\d{2})$/

/** A day where the person is. Such keys sort as the days do. */
export function localDateKey(date: Date): string {
  const pad = (part: number, length: number) => String(part).padStart(length, '0')
  return `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1, 2)}-${pad(date.getDate(), 2)}`
}

/** Whether the text names a day that exists. */
function isDueDate(text: string): boolean {
  const [, year, month, day] = DUE_PATTERN.exec(text) ?? []
  if (!year) return false
  const date = new Date(2000, 0, 1)
  // Unlike the constructor, this takes the first hundred years as they are.
  date.setFullYear(Number(year), Number(month) - 1, Number(day))
  return localDateKey(date) === text
}

/** What changes in a checklist; null clears. */
export interface ChecklistPatch {
  title?: string
  due?: string | null
  workspaceId?: string | null
}

type Checked<Value> = { ok: true; value: Value } | { ok: false; message: string }

/** Checks what a window or an agent says of a checklist. */
export function checkChecklistInput(
  input: { title?: unknown; due?: unknown },
  requireTitle: boolean,
): Checked<Pick<ChecklistPatch, 'title' | 'due'>> {
  const patch: ChecklistPatch = {}
  if (requireTitle || input.title !== undefined) {
    patch.title = typeof input.title === 'string' ? cleanText(input.title) : ''
    if (patch.title === '') return { ok: false, message: 'title is required' }
  }
  if (input.due === null || input.due === '') patch.due = null
  else if (input.due !== undefined) {
    patch.due = typeof input.due === 'string' ? input.due.trim() : ''
    if (!isDueDate(patch.due)) {
      return { ok: false, message: 'due must be a date written YYYY-MM-DD, or null to clear it' }
    }
  }
  return { ok: true, value: patch }
}

/** The texts of new items, cleaned; none may be left. */
export function checkItemTexts(value: unknown): Checked<string[]> {
  const texts: unknown[] = Array.isArray(value) ? value : [value]
  if (!texts.every(text => typeof text === 'string')) {
    return { ok: false, message: 'items must be a string or a list of strings' }
  }
  return { ok: true, value: texts.map(cleanText).filter(Boolean) }
}
