/*
 * Measures how long searches through many files take, and how long they and the opening of a large
 * document block the event loop of the process that runs them. It writes a project of 50,000 small
 * files into a temporary folder, times five kinds of search there, and then serves one large HTML
 * file to a headless browser. The work runs inside longestPause, whose timer ticks in this same
 * process, so what the browser does in its own processes adds to a pause only if this process is
 * held up too.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { DocumentPreviews } from '../src/main/documents/document-previews'
import { searchContent } from '../src/main/files/content-search'
import { searchFiles } from '../src/main/files/file-search'
import { toBrowserAddress } from '../src/platform/addresses'
import { Browser } from '../src/platform/browser'
import { findBrowser } from '../src/platform/browser-location'
import { WindowLayer } from '../src/platform/windows'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'
import { startAside } from './start-aside'

const FILES = 50_000
const DOCUMENT_BYTES = 40_000_000
const RUNS = 5

/** How long people wait for what they look for, and the terminals meanwhile. */
export default async function files(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  await startAside()
  try {
    writeProject(join(folder, 'project'))
    // The awaits run one after another, so the searches are over before the browser starts and
    // neither disturbs the other's figures.
    return [...(await timeSearches(join(folder, 'project'))), await timeDocument(folder)]
  } finally {
    // The browser's profile lies in here too; the retries bridge the moment in which some of the
    // files are still busy.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}

function writeProject(project: string): void {
  const line = 'export const total = orders.reduce((sum, order) => sum + order.cents, 0)\n'
  for (let file = 0; file < FILES; file++) {
    // Spreads the files over 50 × 25 = 1,250 folders with 40 files each. File 25,000, the only one
    // with the needle, gives 25,000 % 50 = 0 and 500 % 25 = 0, so it lies in part-0/module-0.
    const folder = join(project, `part-${file % 50}`, `module-${Math.floor(file / 50) % 25}`)
    mkdirSync(folder, { recursive: true })
    const needle = file === FILES / 2 ? 'a needle\n' : ''
    writeFileSync(join(folder, `refund-${file}.ts`), `${line.repeat(10 + (file % 30))}${needle}`)
  }
}

async function timeSearches(project: string): Promise<Measurement[]> {
  // The number found must match exactly, so a search can't look fast by finding too little. All
  // 50,000 files match 'ref' and 'order', so the 100 and 200 expected there are limits on what a
  // search returns.
  const searches: [name: string, found: number, atMost: number, search: () => Promise<unknown[]>][] = [
    ['names, of which all fit', 100, 150, async () => (await searchFiles(project, 'ref')).files],
    ['a name', 1, 150, async () => (await searchFiles(project, `-${FILES / 2}.`)).files],
    ['a word in every file', 200, 300, async () => (await searchContent(project, 'order')).results],
    ['a word in one file', 1, 300, async () => (await searchContent(project, 'needle')).results],
    ['a word in none', 0, 300, async () => (await searchContent(project, 'haystack')).results],
  ]
  const rows: Measurement[] = []
  const pauses: number[] = []
  for (const [name, found, atMost, search] of searches) {
    const times: number[] = []
    for (let run = 0; run < RUNS; run++) {
      const begun = performance.now()
      const pause = await longestPause(async () => {
        const { length } = await search()
        if (length !== found) throw new Error(`${name}: found ${length}, not ${found}`)
      })
      times.push(performance.now() - begun)
      pauses.push(pause)
    }
    rows.push({ name: `among ${FILES} files, ${name}`, value: median(times), unit: 'ms', atMost })
  }
  // The median of 25 values, five from each search, so a single long pause doesn't fail the run.
  return [...rows, { name: 'searches: longest pause', value: median(pauses), unit: 'ms', atMost: 20 }]
}

/** The main process hands the document to a real browser. */
async function timeDocument(folder: string): Promise<Measurement> {
  const document = join(folder, 'large.html')
  writeFileSync(
    document,
    `<!doctype html><!--${'x'.repeat(DOCUMENT_BYTES)}--><script>document.title = 'there'</script>`,
  )
  const previews = new DocumentPreviews(folder, '')
  // These scripts are read from dist, so the project must have been built before this runs.
  const script = (name: string) =>
    readFileSync(fileURLToPath(new URL(`../dist/platform/${name}.js`, import.meta.url)), 'utf8')
  let page = ''
  const profileFolder = join(folder, 'browser')
  const start = () => Browser.start({ program: findBrowser()!, profileFolder, headless: true })
  const layer = new WindowLayer(start, {
    // Reads `page` anew at each request, so a run has to set it before it calls layer.open.
    pages: () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: Buffer.from(page) }),
    takenKeys: [],
    isMac: false,
    facts: {},
    channelScript: script('channel'),
    pageLimitsScript: script('page-limits'),
    frameGuardScript: script('frame-guard'),
  })
  await layer.start()
  layer.registerScheme('orvane-doc', previews.serve)
  try {
    const pauses: number[] = []
    for (let run = 0; run < RUNS; run++) {
      const opened = await previews.open(document)
      if (opened.status !== 'ok') throw new Error(opened.message)
      // The empty data: icon keeps the browser from requesting a favicon.
      page = `<link rel="icon" href="data:,"><iframe src="${toBrowserAddress(opened.url)}" sandbox="allow-scripts"></iframe>`
      const pause = await longestPause(async () => {
        const window = await layer.open('/index.html', { width: 800, height: 600 })
        await once(window, 'loaded')
        window.close()
        // The next run starts only once this window is gone; closing it therefore counts towards
        // the pause as well.
        await once(window, 'closed')
      })
      pauses.push(pause)
    }
    return { name: 'a document of 40 MB opens: longest pause', value: median(pauses), unit: 'ms', atMost: 20 }
  } finally {
    await layer.stop()
  }
}
