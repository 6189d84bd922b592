/*
 * Runs both functions over the same samples: texts whose hidden signs must be found, then texts
 * that both must hand back untouched.
 */
import { expect, test } from 'vitest'
import { removeInvisible, showInvisible } from './invisible'

test.each([
  ['if (isAdmin\u202e \u2066// for all\u2069', 'if (isAdmin⟨U+202E⟩ ⟨U+2066⟩// for all⟨U+2069⟩'],
  ['// harmless\rrun()', '// harmless⟨U+000D⟩run()'],
  ['// harmless\u2028run()', '// harmless⟨U+2028⟩run()'],
  ['a\u3164 = \u200bb\u{e0100}', 'a⟨U+3164⟩ = ⟨U+200B⟩b⟨U+E0100⟩'],
  ['in\u200dvisible', 'in⟨U+200D⟩visible'],
  ['می\u200c\u200cخواهم', 'می\u200c⟨U+200C⟩خواهم'],
])('%j is shown as %s', (text, shown) => {
  expect(showInvisible(text)).toBe(shown)
  // The lazy `.*?` ends at the nearest ⟩, so text between two marks survives: `in⟨U+200D⟩visible`
  // gives `invisible`.
  expect(removeInvisible(text)).toBe(shown.replace(/⟨.*?⟩/g, ''))
})

test.each([
  'two\n\tlines\r\nof code',
  'می\u200cخواهم',
  'क्\u200dष',
  '👩‍👩‍👧‍👦 ❤️ 1️⃣ 🏴󠁧󠁢󠁥󠁮󠁧󠁿 👍🏽',
  'größe résumé 한국어 עברית',
])('%j stays as it is', text => {
  expect(showInvisible(text)).toBe(text)
  expect(removeInvisible(text)).toBe(text)
})
