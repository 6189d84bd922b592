import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { main, PROJECT, Refusal } from './project.mjs'
import { setUp } from './set-up/index.mjs'

// npm run bench [-- part of a name]
await main(async () => {
  await setUp()
  const [wanted = ''] = process.argv.slice(2)
  const files = readdirSync(join(PROJECT, 'bench')).filter(
    name => name.endsWith('.bench.ts') && name.includes(wanted),
  )
  if (files.length === 0) throw new Refusal(`No benchmark's name holds "${wanted}".`)

  // Each Node.js that starts would read all of these first, which takes as long as its own start.
  delete process.env.NODE_EXTRA_CA_CERTS
  const { runnerImport } = await import('vite')
  const rows = []
  for (const file of files) {
    console.log(`Measuring ${file.replace('.bench.ts', '')}…`)
    const { module } = await runnerImport(join(PROJECT, 'bench', file))
    rows.push(...(await module.default()))
  }
  const missed = rows.filter(row => !isWithinBounds(row))
  console.log(`\n${table(rows)}`)
  if (missed.length > 0) console.log(`\nOutside their bounds: ${missed.map(row => row.name).join(', ')}`)
  // Whatever a benchmark has left open would keep this process waiting.
  process.exit(missed.length > 0 ? 1 : 0)
})

/** Written so that a value that is no number is outside every bound. */
function isWithinBounds({ value, atLeast = -Infinity, atMost = Infinity }) {
  return value >= atLeast && value <= atMost
}

function table(rows) {
  const cells = [
    ['', 'measured', 'wanted'],
    ...rows.map(({ name, value, unit = '', atLeast, atMost }) => [
      name,
      `${value.toLocaleString('en', { maximumSignificantDigits: 3 })} ${unit}`.trim(),
      [atLeast !== undefined && `at least ${atLeast}`, atMost !== undefined && `at most ${atMost}`]
        .filter(Boolean)
        .join(', '),
    ]),
  ]
  const width = column => Math.max(...cells.map(row => row[column].length))
  return cells
    .map(([name, value, wanted]) =>
      `${name.padEnd(width(0))}  ${value.padStart(width(1))}  ${wanted}`.trimEnd(),
    )
    .join('\n')
}
