import { readStorage, writeStorage } from '../../ui/local-storage'

const THREAD_PANEL_MIN_WIDTH = 300
const THREAD_PANEL_MAX_WIDTH = 960
/** Always left to the chat beside it, and the gap between the two. */
const THREAD_PANEL_MAIN_MIN_WIDTH = 360
const THREAD_PANEL_GAP_PX = 18
const KEY_STEP = 24

export const PANEL_WIDTH_RANGE = { min: THREAD_PANEL_MIN_WIDTH, max: THREAD_PANEL_MAX_WIDTH }

/** The widest that a panel can be in a row. */
const widestPanel = (rowWidth: number) =>
  Math.max(
    THREAD_PANEL_MIN_WIDTH,
    Math.min(THREAD_PANEL_MAX_WIDTH, rowWidth - THREAD_PANEL_MAIN_MIN_WIDTH - THREAD_PANEL_GAP_PX),
  )

export const fittingWidth = (width: number, rowWidth: number) =>
  Math.round(Math.max(THREAD_PANEL_MIN_WIDTH, Math.min(width, widestPanel(rowWidth))))

/** What a key on the panel's edge makes of its width; null when the key means something else. */
export function widthAfterKey(key: string, width: number, rowWidth: number): number | null {
  const widths: Record<string, number | undefined> = {
    ArrowLeft: width + KEY_STEP,
    ArrowRight: width - KEY_STEP,
    Home: Number.POSITIVE_INFINITY,
    End: 0,
  }
  const wanted = widths[key]
  return wanted === undefined ? null : fittingWidth(wanted, rowWidth)
}

/** Null when the person chose none. */
export function readPanelWidth(key: string): number | null {
  const width = Number(readStorage(key) ?? Number.NaN)
  return width >= THREAD_PANEL_MIN_WIDTH ? Math.min(width, THREAD_PANEL_MAX_WIDTH) : null
}

export const writePanelWidth = (key: string, width: number | null) =>
  writeStorage(key, width === null ? null : String(width))
