import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { PROJECT } from './project.mjs'
import { USES } from './set-up/notices.mjs'

/** Not of types alone, which no release holds. */
const IMPORT =
  /^(?:import|export) (?!type\b)(?:[^'"]*?\bfrom )?'(?!node:)((?:@[\w.-]+\/)?[a-z][\w.-]*)|\bimport\('(?!node:)((?:@[\w.-]+\/)?[a-z][\w.-]*)/gm
const NOT_SHIPPED = /\.test\.tsx?$|(^|\/)(test-|pieces|examples\/|vite\.config)/

// The build would fail on them, too, but only for whoever builds next.
const files = ['src', 'tellwick'].flatMap(folder =>
  readdirSync(join(PROJECT, folder), { recursive: true })
    .filter(file => /\.tsx?$/.test(file) && !NOT_SHIPPED.test(file))
    .map(file => join(folder, file)),
)
for (const file of files) {
  for (const [, name, later] of readFileSync(join(PROJECT, file), 'utf8').matchAll(IMPORT)) {
    const used = name ?? later
    if (used in USES) continue
    console.error(`${file} uses ${used}: say in scripts/set-up/notices.mjs what it is used for.`)
    process.exit(1)
  }
}
