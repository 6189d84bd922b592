import { zoomFocusedDocument } from '../files/documents/zoom'
import { zoomFocusedMap } from '../map/zoom'
import { changeModel } from '../model/model'
import { onScreen } from '../model/session-view/input-focus'
import { isRecordingShortcut } from '../shortcuts/recording'

const DEFAULT_FONT_SIZE = 14
const MIN_FONT_SIZE = 8
const MAX_FONT_SIZE = 32

/** Not those behind a chat or a page. */
const REACHABLE_TERMINALS = '.xterm:not([inert] *)'

/** Zooms the document or the map that has the keyboard, else the terminals if any is in sight. The size belongs to this window and is not stored. */
export function handleTerminalZoom(key: string): void {
  if (isRecordingShortcut() || zoomFocusedDocument(key) || zoomFocusedMap(key)) return
  if (![...document.querySelectorAll(REACHABLE_TERMINALS)].some(onScreen)) return
  changeModel(({ terminalFontSize }) => ({ terminalFontSize: zoomedFontSize(terminalFontSize, key) }))
}

function zoomedFontSize(size: number, key: string): number {
  if (key === '0') return DEFAULT_FONT_SIZE
  if (key === '=' || key === '+') return Math.min(MAX_FONT_SIZE, size + 1)
  return key === '-' ? Math.max(MIN_FONT_SIZE, size - 1) : size
}
