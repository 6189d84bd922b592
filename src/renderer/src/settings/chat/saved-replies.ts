import { type QuickReplyColor, quickReplyColorOf } from '../../../../shared/conversation/preferences'

const MAX_QUICK_REPLIES = 8

/** A row of the editor. It is kept as it was typed; what is stored comes from all rows together. */
export interface ReplyRow {
  id: string
  text: string
  color: QuickReplyColor | null
}

export interface SavedReplies {
  replies: readonly string[]
  /** Missing when none has a colour. */
  colors?: Readonly<Record<string, string>>
}

export const isFull = (rows: readonly ReplyRow[]) => rows.length >= MAX_QUICK_REPLIES

/** Whether a row above says the same: then that one is stored, with its colour. */
export const isRepeat = (rows: readonly ReplyRow[], index: number) => {
  const text = rows[index]!.text.trim()
  return text !== '' && rows.slice(0, index).some(row => row.text.trim() === text)
}

export function toSaved(rows: readonly ReplyRow[]): SavedReplies {
  const own = rows.filter((row, index) => row.text.trim() !== '' && !isRepeat(rows, index))
  const kept = own.slice(0, MAX_QUICK_REPLIES)
  const colors = kept.flatMap(({ text, color }) => (color ? [[text.trim(), color] as const] : []))
  return {
    replies: kept.map(({ text }) => text.trim()),
    ...(colors.length > 0 && { colors: Object.fromEntries(colors) }),
  }
}

export const savedKey = ({ replies, colors = {} }: SavedReplies) => JSON.stringify([replies, colors])

let rowCount = 0

export const newRow = (text = '', color: QuickReplyColor | null = null): ReplyRow => ({
  id: String(++rowCount),
  text,
  color,
})

export const toRows = ({ replies, colors }: SavedReplies) =>
  replies.map(reply => newRow(reply, quickReplyColorOf(colors, reply) ?? null))
