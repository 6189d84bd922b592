import { copyFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import subsetFont from 'subset-font'
import { main, PROJECT } from './project.mjs'

// node scripts/phone-font.mjs makes the font of the phone's terminals from an open one, whose Hangul is exactly as wide as two
// Latin letters: printable ASCII, and the 2,350 syllables that Korean texts are written with (KS X 1001). Phones
// use no hints, which would be most of it.
const SOURCE = join(PROJECT, 'node_modules/@fontsource/nanum-gothic-coding')
const TARGET = join(PROJECT, 'src/renderer/src/phone/terminal-view/font')

const ascii = Array.from({ length: 95 }, (_, index) => String.fromCharCode(0x20 + index))

/** In the old Korean encoding, they stand in these rows one after another. */
function syllables() {
  const decoder = new TextDecoder('euc-kr')
  const letters = []
  for (let row = 0xb0; row <= 0xc8; row++) {
    for (let cell = 0xa1; cell <= 0xfe; cell++) letters.push(decoder.decode(new Uint8Array([row, cell])))
  }
  return letters
}

await main(async () => {
  for (const [name, letters] of Object.entries({ latin: ascii, korean: syllables() })) {
    const font = readFileSync(join(SOURCE, `files/nanum-gothic-coding-${name}-400-normal.woff2`))
    const cut = await subsetFont(font, letters.join(''), { targetFormat: 'woff2', noHinting: true })
    writeFileSync(join(TARGET, `${name}.woff2`), cut)
    console.log(`${name}: ${letters.length} letters, ${cut.length} bytes`)
  }
  // It goes wherever the font goes.
  copyFileSync(join(SOURCE, 'LICENSE'), join(PROJECT, 'src/renderer/public/phone/terminal-font-license.txt'))
})
