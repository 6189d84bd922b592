/*
 * Draws the zoom buttons and the current percentage, which is itself a button back to 100%.
 * Nothing is zoomed here: each press reports a key to `onZoom`, and the new factor comes back as
 * `zoom`.
 */
import { Minus, Plus } from 'lucide-react'
import { Button, IconButton } from '../../ui/button'
import { ACTUAL_SIZE_KEY, WHEEL_MODIFIER, ZOOM_IN_KEY, ZOOM_OUT_KEY } from '../keys'
import { MAP_ZOOM_MAX, MAP_ZOOM_MIN } from '../zoom'
import styles from './toolbar.module.css'

interface MapZoomControlsProps {
  zoom: number
  /** Called with the key that does the same. */
  onZoom(key: '-' | '0' | '='): void
}

export function MapZoomControls({ zoom, onZoom }: MapZoomControlsProps) {
  // `zoom` is a factor, so 0.666 reads 67%. The rounding is for display only; the limits are
  // compared with the exact factor.
  const percentage = `${Math.round(zoom * 100)}%`
  return (
    <>
      <IconButton
        size="small"
        title={`Zoom out (${ZOOM_OUT_KEY})`}
        aria-label="Zoom out"
        disabled={zoom <= MAP_ZOOM_MIN}
        onClick={() => onZoom('-')}
      >
        <Minus size={14} />
      </IconButton>
      <Button
        kind="quiet"
        size="small"
        className={styles.zoom}
        title={`Actual size (${ACTUAL_SIZE_KEY}) · ${WHEEL_MODIFIER} scroll or pinch zooms too`}
        aria-label={`Zoom ${percentage} — back to 100%`}
        onClick={() => onZoom('0')}
      >
        {percentage}
      </Button>
      <IconButton
        size="small"
        title={`Zoom in (${ZOOM_IN_KEY})`}
        aria-label="Zoom in"
        disabled={zoom >= MAP_ZOOM_MAX}
        onClick={() => onZoom('=')}
      >
        <Plus size={14} />
      </IconButton>
    </>
  )
}
