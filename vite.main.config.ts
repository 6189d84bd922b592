import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vite'
import project from './package.json' with { type: 'json' }

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

/** The main process. The installed application has no other packages beside it than `dependencies`, so all others are built in. */
export default defineConfig({
  publicDir: false,
  ssr: { external: Object.keys(project.dependencies), noExternal: true },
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
