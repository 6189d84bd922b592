/*
 * Runs whole chats against transcripts written to disk and against a scripted agent in a terminal.
 * The tests follow a page that fetches a long conversation piece by piece, check the answers for
 * sessions with nothing to show, and check that an agent stays at work when its screen no longer
 * says so. `writeConversation` replaces the one transcript file each time, so each call sets the
 * whole conversation anew.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { KnownTurns } from '../../../shared/conversation/changes'
import { startChats } from '../test-chat'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

const ID = '0a1b2c3d-0000-4000-8000-000000000001'

/** Writes a conversation of Claude Code: for each prompt the lengths of what commands printed. */
function writeConversation(outputs: number[][]): void {
  let count = 0
  const record = (type: string, content: unknown) => {
    // Each record names the one before it as its parent: the first has uuid 1 and no parent, the
    // second has uuid 2 and parent 1. Together they form a single unbranched thread.
    const place = { uuid: `${count + 1}`, parentUuid: count === 0 ? null : `${count}`, isSidechain: false }
    count++
    return JSON.stringify({
      ...place,
      type,
      timestamp: '2026-01-01T00:00:00Z',
      message: { role: type, content },
    })
  }
  const lines = outputs.flatMap((lengths, prompt) => [
    record('user', `Prompt ${prompt}`),
    ...lengths.flatMap((length, index) => {
      // The call and its result share this id, which is how they are matched. Prompt 0 with two
      // lengths gives five records: the prompt, then a call and a result for each of 0-0 and 0-1.
      const id = `${prompt}-${index}`
      return [
        record('assistant', [{ type: 'tool_use', id, name: 'Bash', input: { command: 'make' } }]),
        record('user', [{ type: 'tool_result', tool_use_id: id, content: `${index}`.repeat(length) }]),
      ]
    }),
  ])
  const folder = join(homedir(), '.agents', 'projects', '-app')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, `${ID}.jsonl`), `${lines.join('\n')}\n`)
}

test('a page is sent what it lacks, in pieces that keep nobody waiting', async () => {
  const { chats, link, openShell } = startChats()
  const id = await openShell()
  link(id, { cliToolName: 'claude', cliSessionId: ID })
  const known = new KnownTurns()
  const read = async () => {
    const sent: number[] = []
    // `KnownTurns` passes the ids it holds and may ask several times for one snapshot; the size of
    // each answer is kept in `sent`.
    const snapshot = await known.read(async ids => {
      const changes = await chats.getConversationChanges(id, undefined, ids)
      sent.push(JSON.stringify(changes).length)
      return changes
    })
    // However many pieces it came in, the result must equal what a single full read returns.
    expect(snapshot).toEqual(await chats.getConversation(id))
    return { snapshot: snapshot!, sent }
  }
  // That makes 20 × 20 × 3900 = 1,560,000 characters of output. One answer takes about 500,000 and
  // only whole turns, each with 78,000 here, so six fit and a seventh doesn't: at least four
  // answers are needed.
  const long = Array.from({ length: 20 }, () => Array.from({ length: 20 }, () => 3900))
  writeConversation(long)
  const first = await read()
  expect(first.sent.length).toBeGreaterThan(3)
  // The limit counts the texts alone, so the written-out JSON may be somewhat longer.
  expect(Math.max(...first.sent)).toBeLessThan(700_000)

  // The last turn goes on.
  writeConversation([...long.slice(0, -1), [...long.at(-1)!, 3900]])
  const second = await read()
  // Only the added part travels, a little over 3900 characters, though its turn now holds more
  // than 80,000.
  expect(second.sent).toHaveLength(1)
  expect(second.sent[0]).toBeLessThan(10_000)
  // The same object, not merely an equal one: turns that didn't change are kept.
  expect(second.snapshot.turns[0]).toBe(first.snapshot.turns[0])
  expect(second.snapshot.turns.at(-1)!.parts).toHaveLength(21)

  // Another conversation.
  writeConversation([[1], [1]])
  // Two prompts make four turns, as a prompt and its answer count separately. Nothing of the long
  // conversation may remain.
  expect((await read()).snapshot.totalTurns).toBe(4)
})

test('sessions without a conversation, and those on other machines, say so', async () => {
  const { chats, store, link, openShell } = startChats()
  const id = await openShell()
  const read = () => chats.getConversation(id)
  expect(await read()).toMatchObject({
    agent: null,
    unavailable: 'no-conversation',
    turns: [],
    home: homedir(),
  })
  // The session now has an agent and a conversation id, but no transcript was written under that
  // id.
  link(id, { cliToolName: 'claude', cliSessionId: ID.replace('0a', '0b') })
  expect(await read()).toMatchObject({ agent: 'claude', unavailable: 'not-found' })
  // Without its workspace the session itself is unknown, so the agent is gone from the answer too.
  store.set('workspaces', [])
  expect(await read()).toMatchObject({ agent: null, unavailable: 'no-conversation' })

  const remote = startChats({
    session: () => ({ name: 'Far', remoteHost: 'me@build', cliToolName: 'claude' }),
  })
  const far = await remote.chats.getConversation('far')
  expect(far).toMatchObject({ sessionName: 'Far', remoteHost: 'me@build', unavailable: 'not-found' })
  // The home folder belongs to this machine and would mislead for a session elsewhere.
  expect(far).not.toHaveProperty('home')
  expect(far).not.toHaveProperty('cwd')
  expect(await remote.chats.mentionedPaths('far')).toEqual({ paths: new Set() })
  expect(await remote.chats.fork('far', { scope: 'whole', message: '' })).toMatchObject({
    message: expect.stringContaining('a session on me@build yet'),
  })
})

test('Codex counts as working while a long draft covers the rest of its screen', async () => {
  const { chats, activities, host, mirror, open } = startChats()
  const { id, shows } = await open(
    'codex',
    'await agent.message(); await agent.work(60_000, { writes: true })',
  )
  await chats.send(id, 'Go on')
  await shows({ working: true })
  const draft = Array.from({ length: 40 }, (_, index) => `Point ${index + 1}`).join('\n')
  // These sequences mark a bracketed paste, so the line breaks become part of the draft instead of
  // sending it.
  host.writeInput(id, `\x1b[200~${draft}\x1b[201~`)
  await eventually(() => expect(mirror.screen(id).join('\n')).toContain('Point 40'))
  // Makes sure the draft really has pushed the hint off the screen; otherwise the next check would
  // prove nothing.
  expect(mirror.screen(id).join('\n')).not.toContain('interrupt')
  await shows({ working: true })
  expect(activities.read(id)).toEqual({ state: 'working' })
})
