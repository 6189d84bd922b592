import { isMac } from './mac'

/** What the headers keep clear of the window buttons of macOS, less their own paddings. */
export const TRAFFIC_LIGHTS_CLEAR_X = isMac && liesOverPage() ? 84 : 0

/** In other windows the buttons stand in a title bar above the page. */
function liesOverPage(): boolean {
  const { windowControlsOverlay } = navigator as { windowControlsOverlay?: { visible: boolean } }
  return windowControlsOverlay?.visible === true
}

const HEADER_INSET = 16
const HEADER_GAP = 8

export const MAIN_HEADER_LIGHTS_SPACER = Math.max(0, TRAFFIC_LIGHTS_CLEAR_X - HEADER_INSET - HEADER_GAP)
