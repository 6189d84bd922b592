/*
 * Turns outlines written down as corner points into glyphs, builds a font of them in memory, and
 * writes it as WOFF2, cut to just these signs. Coordinates are font units, with y growing upwards
 * from the baseline.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import opentype from 'opentype.js'
import subsetFont from 'subset-font'
import { main, PROJECT } from './project.mjs'

// node scripts/mono-signs.mjs draws the signs that Claude Code shows beside its mode. Monospaced fonts have none, and those of
// others are two cells wide or coloured.
const TARGET = join(PROJECT, 'src/renderer/src/design/mono-signs.woff2')

/** As in JetBrains Mono, beside which they stand. */
const CELL = { unitsPerEm: 1000, ascender: 1020, descender: -300 }
/**
 * Each glyph advances by this, 0.6 of the em, so both signs fill one cell of the same width.
 */
const WIDTH = 600
const TOP = 700
const BOTTOM = 30

const SIGNS = {
  '⏵': [
    [
      [110, BOTTOM],
      [110, TOP],
      [520, (TOP + BOTTOM) / 2],
    ],
  ],
  '⏸': [bar(120), bar(350)],
}

/**
 * A bar is 130 wide: those at 120 and 350 end at 250 and 480, which leaves 120 free on either side
 * of the cell and 100 between them.
 */
function bar(left) {
  const right = left + 130
  return [
    [left, BOTTOM],
    [left, TOP],
    [right, TOP],
    [right, BOTTOM],
  ]
}

function draw(outlines) {
  const path = new opentype.Path()
  for (const [[x, y], ...corners] of outlines) {
    // The first corner only places the pen; close() draws the last edge back to it.
    path.moveTo(x, y)
    for (const corner of corners) path.lineTo(...corner)
    path.close()
  }
  return path
}

await main(async () => {
  const glyphs = Object.entries(SIGNS).map(([sign, outlines]) => {
    const unicode = sign.codePointAt(0)
    return new opentype.Glyph({
      name: `uni${unicode.toString(16).toUpperCase()}`,
      unicode,
      advanceWidth: WIDTH,
      path: draw(outlines),
    })
  })
  // Fonts keep their first glyph for characters that they lack, so this empty one must lead the
  // list.
  const nothing = new opentype.Glyph({ name: '.notdef', advanceWidth: WIDTH, path: new opentype.Path() })
  const font = new opentype.Font({
    familyName: 'Mono Signs',
    styleName: 'Regular',
    ...CELL,
    glyphs: [nothing, ...glyphs],
  })
  const whole = Buffer.from(font.toArrayBuffer())
  const cut = await subsetFont(whole, Object.keys(SIGNS).join(''), { targetFormat: 'woff2' })
  writeFileSync(TARGET, cut)
  console.log(`${cut.length} bytes`)
})
