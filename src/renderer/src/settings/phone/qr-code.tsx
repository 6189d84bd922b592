/*
 * Turns a text into a QR code drawn as one SVG path, which is kept until the text changes.
 */
import { useMemo } from 'react'
import { encode } from 'uqr'
import styles from './phone-section.module.css'

/** In modules. */
const MARGIN = 2

export function QrCode({ text }: { text: string }) {
  const { size, path } = useMemo(() => draw(text), [text])
  return (
    <svg
      className={styles.qr}
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
      role="img"
      aria-label={`QR code for ${text}`}
    >
      <path d={path} />
    </svg>
  )
}

function draw(text: string): { size: number; path: string } {
  const { data, size } = encode(text, { ecc: 'M', border: MARGIN })
  // Coordinates are in modules: a black one at x 3, y 2 becomes M3 2h1v1h-1z, a closed unit
  // square, and a light one adds nothing.
  const squares = data.flatMap((row, y) => row.flatMap((isBlack, x) => (isBlack ? `M${x} ${y}h1v1h-1z` : [])))
  return { size, path: squares.join('') }
}
