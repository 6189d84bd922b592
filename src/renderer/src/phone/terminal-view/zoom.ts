import { readStorage, writeStorage } from '../../ui/local-storage'

const ZOOM_KEY = 'phone-terminal-zoom'
const WRAP_KEY = 'phone-terminal-wrap'
const FIT_KEY = 'phone-terminal-fit'
export const MAX_SCALE = 2
export const ZOOM_STEP = 1.25

/** How large the person likes the terminal; null as wide as the phone. */
export function readZoom(): number | null {
  const zoom = Number(readStorage(ZOOM_KEY))
  return Number.isFinite(zoom) && zoom > 0 ? Math.min(zoom, MAX_SCALE) : null
}

export const keepZoom = (zoom: number | null) => writeStorage(ZOOM_KEY, zoom === null ? null : String(zoom))

/** Whether the person wants it as wide as the phone, however small its letters are. */
export const readFits = () => readStorage(FIT_KEY) === '1'
export const keepFits = () => writeStorage(FIT_KEY, '1')

/** Whether lines are folded to the phone's width; null as long as the person hasn't said. */
export function readWraps(): boolean | null {
  const kept = readStorage(WRAP_KEY)
  return kept ? kept === '1' : null
}
export const keepWraps = (wraps: boolean) => writeStorage(WRAP_KEY, wraps ? '1' : '0')
