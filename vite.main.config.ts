import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vite'

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

/** The main process. Packages stay outside and are loaded from node_modules, save where that takes longer. */
export default defineConfig({
  publicDir: false,
  ssr: { noExternal: ['zod', 'smol-toml', 're2js', 'ws', 'diff'] },
  build: {
    ssr: true,
    outDir: path('dist/main'),
    emptyOutDir: true,
    license: { fileName: '.vite/licenses.json' },
    target: 'node20',
    sourcemap: true,
    // Also keeps every name as it was written, for stack traces and functions that are sent into a page.
    minify: false,
    rolldownOptions: {
      input: { index: path('src/main/index.ts'), starter: path('src/main/programs/starter.ts') },
      output: { entryFileNames: '[name].js' },
    },
  },
})
