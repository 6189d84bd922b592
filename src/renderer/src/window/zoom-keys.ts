import { zoomFocusedDocument } from '../files/documents/zoom'
import { zoomFocusedMap } from '../map/zoom'
import { changeModel } from '../model/model'
import { onScreen } from '../model/session-view/input-focus'
import { isRecordingShortcut } from '../shortcuts/recording'

const DEFAULT_FONT_SIZE = 14
const MIN_FONT_SIZE = 8
const MAX_FONT_SIZE = 32

/** Not those behind a chat or a page. */
const isInSight = (view: string) => [...document.querySelectorAll(`${view}:not([inert] *)`)].some(onScreen)

/**
 * Zooms the document, the map or the chats if they have the keyboard, else the terminals if any is in sight, else the chats. The
 * sizes of terminals and chats belong to this window and are not stored.
 */
export function handleZoomKey(key: string): void {
  if (isRecordingShortcut() || zoomFocusedDocument(key) || zoomFocusedMap(key)) return
  const isInChat = document.activeElement?.closest('.chat-view')
  if (!isInChat && isInSight('.xterm')) {
    changeModel(({ terminalFontSize }) => ({
      terminalFontSize: key === '0' ? DEFAULT_FONT_SIZE : zoomedFontSize(terminalFontSize, key),
    }))
  } else if (isInChat || isInSight('.chat-view')) {
    changeModel(({ chatFontSize, settings }) => ({
      chatFontSize: key === '0' ? null : zoomedFontSize(chatFontSize ?? settings.fontSize, key),
    }))
  }
}

function zoomedFontSize(size: number, key: string): number {
  if (key === '=' || key === '+') return Math.min(MAX_FONT_SIZE, size + 1)
  return key === '-' ? Math.max(MIN_FONT_SIZE, size - 1) : size
}
