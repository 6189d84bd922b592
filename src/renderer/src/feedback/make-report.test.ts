import { expect, test } from 'vitest'
import { withoutSecrets } from './make-report'

test('no text of a report keeps a secret, wherever it stands', () => {
  const key = `sk-ant-${'a1b2'.repeat(8)}`
  const report = {
    comment: `It says\n${key}`,
    pin: { x: 0.5, y: 1 },
    element: { text: `export API_KEY=${key}`, attributes: { href: 'https://me:hunter22@host.test/' } },
    logs: [{ message: `Authorization: Bearer ${key}` }],
    hintIds: null,
  }
  const cleaned = withoutSecrets(report)
  expect(JSON.stringify(cleaned)).not.toMatch(/sk-ant|hunter22/)
  expect(cleaned).toMatchObject({ comment: 'It says\n[REDACTED]', pin: { x: 0.5, y: 1 }, hintIds: null })
})
