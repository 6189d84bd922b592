import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import subsetFont from 'subset-font'
import { main, PROJECT } from './project.mjs'

// node scripts/mono-lines.mjs JetBrainsMonoNL-Regular.woff2 cuts out of the whole font what its package leaves out: the lines
// and blocks that programs draw in terminals. Those of other fonts leave gaps between the rows.
const TARGET = join(PROJECT, 'src/renderer/src/design/mono-lines.woff2')

const SIGNS = Array.from({ length: 0xa0 }, (_, index) => String.fromCharCode(0x2500 + index)).join('')

await main(async () => {
  const [font] = process.argv.slice(2)
  const cut = await subsetFont(readFileSync(font), SIGNS, { targetFormat: 'woff2' })
  writeFileSync(TARGET, cut)
  console.log(`${cut.length} bytes`)
})
