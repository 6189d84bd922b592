/*
 * Pins which memory citations are cut from an answer and which stay because Markdown shows them as
 * code.
 */
import { expect, test } from 'vitest'
import { withoutMemoryCitations } from './memory-citations'

/**
 * The line feed makes each cut span two lines, and the lone backtick must not open a code span.
 */
const cite = '<oai-mem-citation>a\n`b</oai-mem-citation>'
const tag = '<oai-mem-citation>'

// The two list rows differ in indent. Content starts at 2 in the first, so `  end` is still in the
// open block and keeps its tag; it starts at 3 in the second, so `end` at 0 leaves the block and
// the citation goes.
test.each([
  ['no citation', 'a \n ', 'a'],
  ['in a sentence', `One${cite}, two${cite}.\n${cite}`, 'One, two.'],
  ['never closed', `One ${tag} two\nthree`, 'One'],
  [
    'in a code span',
    `Write \`${tag}\` or \`\`a \` ${tag}\`\`, not ${cite}that`,
    `Write \`${tag}\` or \`\`a \` ${tag}\`\`, not that`,
  ],
  ['after an escaped backtick', `\\\`${tag}x</oai-mem-citation>\``, '\\``'],
  ['in a fenced block', `\`\`\`${tag}\n${tag}\n\`\`\`\n${cite}x`, `\`\`\`${tag}\n${tag}\n\`\`\`\nx`],
  [
    'in a block closed by a longer fence only',
    `~~~~\n~~~\n${tag}\n~~~~~\n${cite}x`,
    `~~~~\n~~~\n${tag}\n~~~~~\nx`,
  ],
  ['after a fence indented too far', `    \`\`\`\n${cite}x`, '    ```\nx'],
  [
    'in a block of a list item',
    `- a\n\n    \`\`\`\n    ${tag}\n  end ${cite}`,
    `- a\n\n    \`\`\`\n    ${tag}\n  end ${tag}a\n\`b</oai-mem-citation>`,
  ],
  [
    'after the list item that held the block',
    `1. \`\`\`\n   ${tag}\nend${cite}`,
    `1. \`\`\`\n   ${tag}\nend`,
  ],
  ['after the quote that held the block', `> \`\`\`\n> ${tag}\nend${cite}`, `> \`\`\`\n> ${tag}\nend`],
])('a citation %s', (_, text, expected) => {
  expect(withoutMemoryCitations(text)).toBe(expected)
})
