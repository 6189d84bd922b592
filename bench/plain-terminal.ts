/*
 * Serves a page with a bare xterm.js terminal and joins it by WebSocket to a bash process, one for
 * each connection. Keys go from the terminal's `onData` through the socket to the shell, and
 * output comes back through an `OutputBatcher`. Page and socket share one port, so the page
 * derives the socket's address from its own.
 */
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { spawn } from 'node-pty'
import puppeteer, { type Page } from 'puppeteer-core'
import { WebSocketServer } from 'ws'
import { OutputBatcher } from '../src/main/terminal/output/output-batcher'
import { findBrowser } from '../src/platform/browser-location'

const file = (path: string) => readFileSync(fileURLToPath(new URL(`../${path}`, import.meta.url)), 'utf8')

/**
 * What the echo of a key in Orvane is measured against: a page with the same emulator and nothing else, and a shell
 * behind it by the shortest way, its output batched as it is for our windows. Its text is read as in Orvane's page.
 */
export async function openPlainTerminal(
  cols: number,
  rows: number,
): Promise<{ page: Page; close(): Promise<void> }> {
  // Script and styles stand inline, so the server can give this one answer to every request.
  const html = `<!doctype html>
    <style>${file('node_modules/@xterm/xterm/css/xterm.css')}</style>
    <body><script>${file('node_modules/@xterm/xterm/lib/xterm.js')}</script>
    <script>
      const terminal = new Terminal({ cols: ${cols}, rows: ${rows}, scrollback: 10000, fontSize: 14, allowProposedApi: true })
      terminal.open(document.body)
      const shell = new WebSocket(location.href.replace('http', 'ws'))
      shell.onmessage = ({ data }) => terminal.write(data)
      terminal.onData(data => shell.send(data))
      const { active } = terminal.buffer
      __termDebug = {
        text(_id, count) {
          const lines = []
          for (let row = Math.max(0, active.length - count); row < active.length; row++)
            lines.push(active.getLine(row).translateToString(true))
          return lines.join('\\n')
        },
      }
    </script>`
  const server = createServer((_request, response) => {
    response.setHeader('content-type', 'text/html; charset=utf-8')
    response.end(html)
  })
  new WebSocketServer({ server }).on('connection', connection => {
    // The pseudo terminal gets the same size as the emulator in the page, so both wrap lines at
    // the same column. `--norc` keeps the user's own bash settings out of the measurement.
    const shell = spawn('bash', ['--norc'], { cols, rows, name: 'xterm-256color' })
    const batches = new OutputBatcher((_id, texts) => connection.send(texts.join('')))
    shell.onData(text => batches.enqueue('', text))
    connection.on('message', data => shell.write(String(data)))
    connection.on('close', () => shell.kill())
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))

  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    defaultViewport: null,
    args: ['--window-size=1200,800', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
  })
  // The tab that the browser opened with is used, so no second one stands beside it.
  const [page] = await browser.pages()
  await page!.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  return {
    page: page!,
    async close() {
      // Closing the browser also closes its socket, and the handler above then kills the shell.
      await browser.close()
      server.close()
    },
  }
}
