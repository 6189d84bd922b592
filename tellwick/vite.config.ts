/*
 * Builds two entries as ES modules with their large libraries left external, and moves the
 * stylesheet into the code of one of them.
 */
import { defineConfig, type Plugin } from 'vite'

/** Node.js takes no style, and hosts need not ask for it. */
const styleInCode: Plugin = {
  name: 'style-in-code',
  generateBundle: {
    order: 'post',
    handler(_, files) {
      const { 'tellwick.css': style, 'index.js': entry } = files
      // Both names are matched exactly, so renaming an output stops the build here.
      if (style?.type !== 'asset' || entry?.type !== 'chunk')
        this.error('There is no style, or no place for it.')
      const element = `Object.assign(document.createElement('style'), { textContent: ${JSON.stringify(style.source)} })`
      // The check for `document` lets the module load in Node.js, where there is none.
      entry.code += `if (typeof document !== 'undefined') document.head.append(${element})\n`
      delete files['tellwick.css']
    },
  },
}

/** The package as others install it. */
export default defineConfig({
  plugins: [styleInCode],
  build: {
    lib: { entry: ['index.ts', 'native.ts'], formats: ['es'] },
    rolldownOptions: { external: /^(?:react|react-dom|html2canvas-pro)(?:\/|$)/ },
  },
})
