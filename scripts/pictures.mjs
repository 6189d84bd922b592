/*
 * Sets the project up, then has a TypeScript module, loaded through Vite, draw into the pictures
 * folder.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { main, PROJECT } from './project.mjs'
import { setUp } from './set-up/index.mjs'

// npm run pictures: draws those of the README anew
await main(async () => {
  await setUp()
  // A static import would be resolved before setUp has run.
  const { runnerImport } = await import('vite')
  const { module } = await runnerImport(join(PROJECT, 'e2e/readme-pictures.ts'))
  const folder = join(PROJECT, 'docs/pictures')
  mkdirSync(folder, { recursive: true })
  await module.default(folder)
  return 0
})
