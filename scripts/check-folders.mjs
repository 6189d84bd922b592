import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { PROJECT } from './project.mjs'

/**
 * Folders whose own folders must not import each other in a circle, directly or by way of others. Those that are listed
 * here import of each other only what stands further down.
 */
const ROOMS = {
  'src/main': [
    ['control-api', 'conversation', 'schedule'],
    ['new-sessions'],
    ['typing'],
    ['records', 'terminal'],
    ['agent-programs'],
  ],
  'src/renderer/src': [['window'], ['board', 'map', 'sidebar'], ['session-parts'], ['model'], ['ui']],
}

/** Tests, and what only they use, may stand on everything. */
const TEST = /\.test\.tsx?$|(^|\/)test-[^/]+$/

const IMPORT = /^(?:import|export)\b[^'"]*?\bfrom '(\.[^']+)'|\bimport\('(\.[^']+)'\)/gms

/** Which folders each folder imports, with one file that does. */
function importsIn(root) {
  const imports = new Map()
  for (const file of readdirSync(root, { recursive: true })) {
    const [folder, ...inside] = file.split(sep)
    if (inside.length === 0 || !/\.tsx?$/.test(file) || TEST.test(file)) continue
    const path = join(root, file)
    for (const match of readFileSync(path, 'utf8').matchAll(IMPORT)) {
      const [other, ...rest] = relative(root, resolve(dirname(path), match[1] ?? match[2])).split(sep)
      if (other === '..' || other === folder || rest.length === 0) continue
      if (!imports.has(folder)) imports.set(folder, new Map())
      imports.get(folder).set(other, file)
    }
  }
  return imports
}

/** A way from the folder back to itself, if there is one. */
function findCircle(imports, folder, way = [folder]) {
  for (const next of imports.get(way.at(-1))?.keys() ?? []) {
    if (next === folder) return [...way, next]
    const circle = way.includes(next) ? null : findCircle(imports, folder, [...way, next])
    if (circle) return circle
  }
  return null
}

/** The imports that don't go down from one row to a lower one, in words. */
function findWrongWays(imports, rows) {
  const rowOf = new Map(rows.flatMap((folders, row) => folders.map(folder => [folder, row])))
  return [...rowOf].flatMap(([folder, row]) =>
    [...(imports.get(folder) ?? [])]
      .filter(([other]) => rowOf.get(other) <= row)
      .map(([other, file]) => `  ${file} imports ${other}/`),
  )
}

for (const [room, rows] of Object.entries(ROOMS)) {
  const imports = importsIn(join(PROJECT, room))
  const wrongWays = findWrongWays(imports, rows)
  if (wrongWays.length > 0) {
    console.error(`Imports in ${room} go the wrong way:\n${wrongWays.join('\n')}`)
    process.exit(1)
  }
  for (const folder of imports.keys()) {
    const circle = findCircle(imports, folder)
    if (!circle) continue
    const steps = circle
      .slice(1)
      .map((next, index) => `  ${imports.get(circle[index]).get(next)} imports ${next}/`)
    console.error(`Folders of ${room} import each other in a circle:\n${steps.join('\n')}`)
    process.exit(1)
  }
}
