import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import { countEmojiAsWide } from './widths'

test.each([
  ['🙂', 2],
  ['✅', 2],
  ['한', 2],
  ['é', 1],
  ['e\u0301', 1],
  ['✓', 1],
  ['🇩🇪', 2],
  ['𝒳', 1],
  ['❤', 1],
  ['❤️', 2],
  ['⚠️', 2],
  ['x\ufe0f', 1],
  ['1️⃣', 2],
  ['12', 2],
  ['👍🏽', 2],
  ['☝🏽', 2],
  ['🏻🏼', 4],
  ['👩‍💻', 2],
  ['🏳️‍🌈', 2],
  ['👨‍👩‍👧💻', 4],
  ['🇩🇪🇫🇷', 4],
])('%s takes as many cells as agents count for it: %d', async (text, cells) => {
  const terminal = new headless.Terminal({ allowProposedApi: true })
  countEmojiAsWide(terminal)
  await new Promise<void>(resolve => terminal.write(text, resolve))
  expect(terminal.buffer.active.cursorX).toBe(cells)
})
