import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { OstrelReader, parseOstrelList, runOstrelInLoginShell, shortenEmail } from './account-switcher'

test.each([
  ['maria@example.com', 'ma…@example.com'],
  ['al@example.com', 'al@example.com'],
  ['a@b@example.com', 'a@…@example.com'],
  ['@example.com', '@e…'],
  ['maria', 'ma…'],
])('%s is shown as %s', (email, shown) => {
  expect(shortenEmail(email)).toBe(shown)
})

const answer = (rest: object) => JSON.stringify({ schemaVersion: 1, accounts: [], ...rest })

test('an answer is read account by account', () => {
  const accounts = [
    {
      email: 'maria@example.com',
      alias: ' work ',
      active: true,
      usageStatus: 'ok',
      usage: {
        fiveHour: { pct: 104.5, resetsAt: '2026-01-02T03:04:05Z' },
        sevenDay: { pct: 20, resetsAt: 500, projectedExhaustionAt: 'soon', willLastToReset: true },
      },
      usageAgeSeconds: 12.4,
    },
    {
      email: 'maria@example.com',
      alias: ' ',
      lastGoodUsage: { fiveHour: { pct: 3 } },
      lastGoodAgeSeconds: 99,
    },
    { alias: 'nobody' },
    null,
  ]
  const codex = { status: 'ok', primary: { usedPercent: 7, resetsAt: 0 }, secondary: {} }
  expect(parseOstrelList(answer({ accounts, otherAgents: { codex } }), 1000)).toEqual({
    accounts: [
      {
        label: 'work',
        active: true,
        status: 'ok',
        fiveHour: { usedPercent: 104.5, resetsAt: '2026-01-02T03:04:05.000Z' },
        sevenDay: { usedPercent: 20, resetsAt: '1970-01-01T00:08:20.000Z', willLastToReset: true },
        ageSeconds: 12,
      },
      {
        label: 'ma…@example.com',
        active: false,
        status: 'unknown',
        fiveHour: { usedPercent: 3, resetsAt: null },
        ageSeconds: 99,
      },
    ],
    codex: { primary: { usedPercent: 7, resetsAt: null } },
    readAt: 1000,
  })
  const failed = parseOstrelList(answer({ otherAgents: { codex: { ...codex, status: 'stale' } } }), 1000)
  expect(failed).toEqual({ accounts: [], readAt: 1000 })
})

test.each([
  '',
  'Welcome',
  '[]',
  answer({ schemaVersion: 2 }),
  answer({ error: null }),
  answer({ accounts: {} }),
])('%j is no answer', output => {
  expect(parseOstrelList(output, 1000)).toBeNull()
})

describe('the program', () => {
  let folder: string
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'switcher-'))
    vi.stubEnv('HOME', folder)
    writeFileSync(join(folder, '.profile'), `echo Welcome; PATH="${folder}:$PATH"\n`)
  })
  afterEach(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })

  const install = (script: string) => {
    writeFileSync(join(folder, 'oxsw'), `#!/bin/sh\necho "$*" >> '${folder}/runs'\n${script}\n`)
    chmodSync(join(folder, 'oxsw'), 0o755)
  }
  const runs = () => readFileSync(join(folder, 'runs'), 'utf8')

  test('is found through the profile and asked at most once a minute', async () => {
    install(`echo '${answer({})}'`)
    let now = 0
    const reader = new OstrelReader(undefined, () => now)
    const [one, other] = await Promise.all([reader.read(), reader.read()])
    expect(one).toEqual({ accounts: [], readAt: 0 })
    expect(other).toBe(one)
    now = 59_999
    expect(await reader.read()).toBe(one)
    expect(runs()).toBe('list --json\n')
    now = 60_000
    expect(await reader.read()).toEqual({ accounts: [], readAt: 60_000 })
  })

  test('may be missing, fail, hang or print without end', async () => {
    const run = (timeoutMs?: number) => runOstrelInLoginShell('/bin/bash', timeoutMs, 'status')()
    await expect(run()).rejects.toThrow('status 127')
    install(`echo '${answer({})}'; exit 1`)
    await expect(run()).rejects.toThrow('status 1')
    expect(runs()).toBe('status --json\n')
    expect(await new OstrelReader().read()).toBeNull()
    install('exec sleep 60')
    await expect(run(500)).rejects.toThrow('time')
    install('exec yes')
    await expect(run()).rejects.toThrow('output')
  })
})
