import { expect, test } from 'vitest'
import { maskInSteps } from '../../../shared/mask-secrets'
import type { PhoneMemoView } from '../../../shared/phone/memo'
import { PhoneMemos } from './phone-memo'

const TOKEN = `ghp_${'a'.repeat(30)}`
const KEY = '-----BEGIN PRIVATE KEY-----\nMIIE\n-----END PRIVATE KEY-----'

function memoOf(...first: string[]) {
  const memo = { pages: first as string[] | null, written: 0 }
  const memos = new PhoneMemos({
    read: () => memo.pages && [...memo.pages],
    write: (_, pages) => {
      memo.written++
      memo.pages = [...pages]
      return true
    },
    mask: lines => maskInSteps(lines, { homeDir: '/Users/ada', joinLines: false }),
    record: () => {},
  })
  const view = async () => (await memos.view('s')).body as PhoneMemoView
  const save = async (pages: unknown, revision?: string) => {
    const body = { pages, revision: revision ?? (await view()).revision }
    return memos.save('s', body, () => true)
  }
  return { memo, view, save }
}

test('a phone sees no secrets, and gives them back unseen', async () => {
  const { memo, view, save } = memoOf(`token ${TOKEN}`, 'see /Users/ada/a.md\nand b', KEY)
  const seen = await view()
  expect(seen.pages).toEqual(['token [REDACTED]', 'see ~/a.md\nand b', '[REDACTED]\n[REDACTED]\n[REDACTED]'])
  expect(seen.hidden).toEqual([true, false, true])
  expect(await save(seen.pages)).toEqual({ status: 200, body: { status: 'saved', revision: seen.revision } })
  expect(memo.written).toBe(0)

  // Moved pages keep what they hide, and changed ones their other lines.
  const [first, second, third] = seen.pages
  expect(await save([third, `${second} and c\nsee ~/a.md`, first])).toMatchObject({ status: 200 })
  expect(memo.pages).toEqual([KEY, 'see /Users/ada/a.md\nand b and c\nsee /Users/ada/a.md', `token ${TOKEN}`])
})

test('a line that a phone can’t see isn’t changed by it', async () => {
  const { memo, save } = memoOf(`token ${TOKEN}\nplain`)
  const refused = { status: 409, body: { status: 'hidden_text' } }
  expect(await save(['token [REDACTED]\nplain, changed'])).toMatchObject(refused)
  expect(await save(['new [REDACTED]'])).toMatchObject(refused)
  expect(memo.written).toBe(0)
  // Written so on this computer, it hides nothing.
  const literal = memoOf('a [REDACTED] b')
  expect(await literal.save(['a [REDACTED] b\nc'])).toMatchObject({ status: 200 })
})

test('where two lines look alike, none is made up', async () => {
  const { memo, save } = memoOf('/Users/ada\n~')
  await save(['~\n~\nx\n~'])
  expect(memo.pages).toEqual(['/Users/ada\n~\nx\n~'])
})

test('what was written here meanwhile is never lost', async () => {
  const { memo, view, save } = memoOf('one')
  const { revision } = await view()
  memo.pages = ['two']
  const answer = await save(['mine'], revision)
  expect(answer).toMatchObject({
    status: 409,
    body: { status: 'memo_changed', pages: ['two'], hidden: [false] },
  })
  expect(await save(['mine'], (answer.body as PhoneMemoView).revision)).toMatchObject({ status: 200 })
  expect(memo.pages).toEqual(['mine'])
  memo.pages = null
  expect(await save(['x'], revision)).toMatchObject({ status: 404 })
})

test.each([
  [[], 400],
  ['text', 400],
  [['a', 7], 400],
  [Array(100).fill(''), 200],
  [Array(101).fill(''), 413],
  [['x'.repeat(100_000)], 200],
  [['x'.repeat(100_001)], 413],
])('answers odd pages with a status of their own', async (pages, status) => {
  expect(await memoOf('').save(pages)).toMatchObject({ status })
})
