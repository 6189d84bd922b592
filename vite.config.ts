import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

/**
 * What was tapped counts as hovered until the next tap, and would stay lit. The phone's page says with `data-no-hover` that nothing
 * hovers there.
 */
const hoverUnderPointersOnly = {
  postcssPlugin: 'hover-under-pointers-only',
  Rule(rule: { selector: string }) {
    const selector = rule.selector.replace(/:hover(?!:not\(:where)/g, ':hover:not(:where([data-no-hover] *))')
    if (selector !== rule.selector) rule.selector = selector
  },
}

/**
 * The phone's page says at once that it is opening. A style in its head would keep that from being drawn, and a bad line cuts off
 * what the browser asks for. So a script in the page takes style and code from a template.
 */
const phonePartsLater: Plugin = {
  name: 'phone-parts-later',
  transformIndexHtml: {
    order: 'post',
    handler(html, { filename }) {
      if (!filename.endsWith('phone.html')) return html
      const parts =
        html.match(/ *<(?:link rel="(?:stylesheet|modulepreload)"|script type="module").*\n/g) ?? []
      const rest = parts.reduce((rest, part) => rest.replace(part, ''), html)
      return rest.replace(/(?= *<\/body>)/, `<template>\n${parts.join('')}</template>\n`)
    },
  },
}

/** What belongs to a part of the phone's page is fetched by the same script, before the browser asks for it. */
const phonePartsFetched: Plugin = {
  name: 'phone-parts-fetched',
  transform: {
    filter: { id: /\0vite\/preload-helper/ },
    handler(code) {
      const own = 'export const __vitePreload ='
      if (!code.includes(own)) this.error('The bundler loads parts of a page in another way now.')
      return `${code.replace(own, 'const load =')}
        export const __vitePreload = async (part, files = [], from) => {
          await window.fetchPageFiles?.(files.map(file => '/' + file))
          return load(part, files, from)
        }`
    },
  },
}

/** The pages: the desktop window and the phone. */
export default defineConfig({
  root: path('src/renderer'),
  plugins: [react(), phonePartsLater, phonePartsFetched],
  // The pages have an address of their own, at which no server listens.
  css: { postcss: { plugins: [hoverUnderPointersOnly] } },
  server: { hmr: { protocol: 'ws', host: 'localhost' } },
  build: {
    outDir: path('dist/renderer'),
    emptyOutDir: true,
    license: { fileName: '.vite/licenses.json' },
    // The phone server serves what this names for phone.html and nothing else.
    manifest: 'asset-manifest.json',
    // The pages are read from this machine's disk.
    chunkSizeWarningLimit: 10_000,
    rolldownOptions: {
      input: [path('src/renderer/index.html'), path('src/renderer/phone.html')],
      // Feedback reports name the components around a picked element.
      output: { keepNames: true },
    },
  },
})
