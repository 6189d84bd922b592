import { readdirSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { defineConfig, type EnvironmentOptions } from 'vite'

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

const scripts = readdirSync(path('src/platform/page')).filter(name => /^[\w-]+\.ts$/.test(name))
const environments = Object.fromEntries(
  scripts.map((name): [string, EnvironmentOptions] => [
    name.replace('.ts', '').replaceAll('-', '_'),
    {
      consumer: 'client',
      build: {
        rolldownOptions: {
          input: path(`src/platform/page/${name}`),
          output: { format: 'iife', entryFileNames: '[name].js' },
        },
      },
    },
  ]),
)

/**
 * The scripts that the platform layer injects into pages: each file of src/platform/page becomes one script
 * that needs nothing beside it. Built in one go they would share chunks, so each has an environment.
 */
export default defineConfig({
  publicDir: false,
  build: { outDir: path('dist/platform'), emptyOutDir: false },
  environments,
  builder: {
    async buildApp(builder) {
      for (const name of Object.keys(environments)) await builder.build(builder.environments[name]!)
    },
  },
})
