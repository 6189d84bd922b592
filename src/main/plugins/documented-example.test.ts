/*
 * Takes the example plugin out of the guide for authors, writes it to a temporary folder and runs
 * it as a live plugin, so the guide can't drift from what works.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { LivePlugin } from './live-plugin'
import { readMentionItems } from './mention-items'

const GUIDE = join(import.meta.dirname, '../../../docs/plugins.md')

test('the example for authors works as it stands there', async () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'example-')))
  const folder = join(home, 'phrases')
  mkdirSync(folder)
  // A file is a line with only its name in backticks, an empty line and a fenced block with a
  // language. The lazy match ends at the next line that starts with a fence.
  const files = readFileSync(GUIDE, 'utf8').matchAll(/^`(\S+)`\n\n```\w+\n(.*?)^```/gms)
  for (const [, name, content] of files) writeFileSync(join(folder, name!), content!)
  expect(readdirSync(folder)).toEqual(['orvane-plugin.json', 'panel.html', 'server.mjs'])
  const changed = () => {}
  const plugin = new LivePlugin('phrases', {
    appVersion: '1.0.0',
    dataRoot: home,
    onChange: changed,
    onCrash: changed,
  })
  try {
    await plugin.start(folder)
    expect([plugin.problem, plugin.manifest?.panel]).toEqual([
      null,
      { title: 'Phrases', entry: 'panel.html' },
    ])
    const ask = (method: string, params?: unknown) => plugin.server!.call(method, params, 10_000)
    expect(await ask('read')).toBe('')
    await ask('write', 'Run the tests\nFix the tests\nCommit')
    const found = await ask('mentions.search', { query: 'tests', session: null })
    expect(readMentionItems(found).map(({ text }) => text)).toEqual(['Run the tests', 'Fix the tests'])
  } finally {
    // Stops the plugin before its folder is removed, also when an expectation failed.
    await plugin.stop(true)
    rmSync(home, { recursive: true })
  }
})
