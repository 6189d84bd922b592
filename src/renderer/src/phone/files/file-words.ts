const KB = 1024
const MB = KB * KB

export function formatSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`
  return bytes < MB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / MB).toFixed(1)} MB`
}

/** In the phone's language. */
export const formatTime = (iso: string) =>
  new Date(iso).toLocaleString(undefined, {
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  })

export const lastSegment = (path: string) => path.split('/').filter(Boolean).at(-1) ?? path

/** A page that is drawn, unless a line of it is wanted. */
export const isDocument = (path: string, line: number | undefined) =>
  line === undefined && /\.html?$/i.test(path)

export interface Stretch {
  text: string
  /** Of its first line, from 1. */
  start: number
  hasEarlier: boolean
  hasLater: boolean
}

const LONG_FILE_STRETCH = 5000

/** Where the stretch begins that holds a line of a long file. */
export const stretchStart = (line: number | undefined, lineCount: number) =>
  Math.floor((Math.min(Math.max(line ?? 1, 1), lineCount) - 1) / LONG_FILE_STRETCH) * LONG_FILE_STRETCH

/** So many lines from a place on, counted from 0. */
export function stretchOf(lines: readonly string[], start: number): Stretch {
  return {
    text: lines.slice(start, start + LONG_FILE_STRETCH).join('\n'),
    start: start + 1,
    hasEarlier: start > 0,
    hasLater: start + LONG_FILE_STRETCH < lines.length,
  }
}

export const nextStretch = (start: number, step: 1 | -1) => start + step * LONG_FILE_STRETCH
