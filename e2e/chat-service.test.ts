/*
 * Runs whole applications with scripted agents in their terminals and talks to them through the
 * page's `api`, mostly without touching the view. The scripts wait for files that a test writes
 * into the home folder, so the test decides when an agent finishes or its shell dies. The first
 * test follows one conversation through messages, a question, a picture and a fork; the second
 * does the same steps with four agents at once. Each has its own application and home folder,
 * which are removed even when a check fails.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { KnownTurns } from '../src/shared/conversation/changes'
import type { ConversationSnapshot } from '../src/shared/conversation/snapshot'
import { eventually } from '../test/eventually'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/**
 * The page turns this into bytes to save it, and the same text has to come back in the image's
 * address.
 */
const PICTURE = 'iVBORw0KGgoAAAANSUhEUg=='

/** For the agents' scripts: waits until the test writes the file. */
const TOLD = `
  import { existsSync } from 'node:fs'
  import { setTimeout as sleep } from 'node:timers/promises'
  const told = async file => {
    while (!existsSync(file)) await sleep(50)
  }`

/**
 * The first piece of work lasts until the file `answer` exists, each later one a second. A message
 * with "ask" in it first raises a question, and choice 2 there skips the work and the answer.
 */
const SCRIPT = `${TOLD}
export default async agent => {
  for (let time = told('answer'); ; time = 1000) {
    const text = await agent.message()
    if (text.includes('ask') && (await agent.choose('permission', { command: 'npm test' })) === 2) continue
    if (await agent.work(time)) agent.answer('Done: see notes.md')
  }
}`

test('a window shows and continues the conversation of an agent', async () => {
  const home = newHome()
  const script = join(home, 'script.mjs')
  writeFileSync(script, SCRIPT)
  mkdirSync(join(home, 'tmp'))
  const app = await TestApplication.start({
    env: {
      HOME: home,
      TMPDIR: join(home, 'tmp'),
      CLAUDE_CONFIG_DIR: '',
      ORVANE_CLAUDE_SYNC_MS: '100',
      ORVANE_AGENT_SCRIPT: script,
    },
  })
  try {
    const page = await app.page()
    await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
    const sessions = () => page.evaluate(async () => (await api.getWorkspaces()).flatMap(w => w.sessions))
    await app.until(async () => (await sessions()).length === 1, 'a session')
    const { id } = (await sessions())[0]!
    const screen = async () => (await page.evaluate(id => api.getTerminalPreview(id, 20), id)).join('\n')
    // Whatever is typed before the prompt stands could be lost on the shell's start.
    await app.until(async () => (await screen()).includes('at-prompt>'), 'the shell')
    // As a person types it: the conversation gets its id on the way.
    await page.evaluate(id => api.writeTerminal(id, 'claude\r'), id)
    await app.until(async () => (await screen()).includes('? for shortcuts'), 'the agent')

    const known = new KnownTurns()
    // How many turns came over with each read, which shows below that unchanged ones are not sent
    // again.
    const transferred: number[] = []
    const read = async (): Promise<ConversationSnapshot> => {
      // `KnownTurns` hands over the ids it already has, and the answer holds the turns that differ
      // from them.
      const snapshot = await known.read(async ids => {
        const changes = await page.evaluate((id, ids) => api.getConversationChanges(id, 50, ids), id, ids)
        transferred.push(changes!.changed.length)
        return changes
      })
      return snapshot!
    }
    const shows = (what: string, holds: (snapshot: ConversationSnapshot) => boolean) =>
      app.until(async () => holds(await read()), what)
    const send = (text: string) => page.evaluate((id, text) => api.sendChatMessage(id, text), id, text)
    // Listens before the first message goes out, so that the changes it causes are counted. The
    // list lives in the page, where the callback runs.
    await page.evaluate(async id => {
      const heard: number[] = []
      Object.assign(globalThis, { heard })
      api.onConversationChanged(change => change.sessionId === id && heard.push(change.revision))
      await api.subscribeConversation(id)
    }, id)

    expect(await send('Mend it')).toEqual({ status: 'sent' })
    // The next message is queued because the agent is busy, so this has to be certain first.
    await shows('the agent at work', ({ working }) => working)
    expect(await send('Now ask me')).toEqual({ status: 'queued' })
    writeFileSync(join(home, 'answer'), '')
    // More than two turns means that the first message, its answer and the second message are
    // there.
    await shows('a question', ({ prompt, turns }) => prompt !== null && turns.length > 2)
    const { prompt, turns, queued } = await read()
    expect(queued).toEqual([])
    expect(turns.slice(0, 2)).toMatchObject([
      { role: 'user', parts: [{ text: 'Mend it' }] },
      { role: 'assistant', parts: [{ text: 'Done: see notes.md' }] },
    ])
    expect(
      await page.evaluate(() => (globalThis as unknown as { heard: number[] }).heard.length),
    ).toBeGreaterThan(2)
    // The signature ties the answer to the question that was read. Option 0 isn't the script's
    // choice 2, so the agent goes on to work.
    const answer = { signature: prompt!.signature, optionIndex: 0 }
    expect(await page.evaluate((id, answer) => api.answerPrompt(id, answer), id, answer)).toEqual({
      status: 'answered',
    })
    // Two messages and two answers make four turns.
    await shows('the second answer', ({ totalTurns, working }) => totalTurns === 4 && !working)
    // Something may change between the two.
    await eventually(async () => {
      // Emptied on each attempt, so that `[0]` means one read which brought no turn and still
      // gives the same as a full one.
      transferred.length = 0
      expect(await read()).toEqual(await page.evaluate(id => api.getConversation(id, 50), id))
      expect(transferred).toEqual([0])
    })

    const attached = await page.evaluate(
      data =>
        api.saveChatAttachment(
          'shot.PNG',
          Uint8Array.from(atob(data), c => c.charCodeAt(0)),
        ),
      PICTURE,
    )
    const path = attached.status === 'attached' ? attached.path : ''
    expect(path).toMatch(/\/orvane-chat\/[\d-]{10}\/\d+-[0-9a-f]{8}\.png$/)
    const image = () => page.evaluate((id, ref) => api.getChatImage(id, ref), id, `attachment:${path}`)
    // A saved file alone isn't shown: the conversation has to mention it first, as the message
    // below does.
    expect(await image()).toBeNull()
    await send(`Look @${path}`)
    // The fifth turn is the message itself; the answer to it may already be there as the sixth.
    await shows('the picture', ({ totalTurns }) => totalTurns >= 5)
    expect(await image()).toBe(`data:image/png;base64,${PICTURE}`)

    // Turn 1 is the first answer, which the thread then quotes.
    const fork = await page.evaluate(
      id => api.forkChat(id, { turnIndex: 1, scope: 'whole', message: 'Test it' }),
      id,
    )
    expect(fork).toMatchObject({ status: 'forked', messageSent: true })
    const childId = fork.status === 'forked' ? fork.sessionId : ''
    const threads = await page.evaluate(id => api.getChatThreads(id), id)
    expect(threads).toMatchObject([{ childId, turnIndex: 1, replies: expect.any(Number) }])
    expect(await page.evaluate(() => api.getAllChatThreads())).toMatchObject([
      { childId, parentId: id, quote: 'Done: see notes.md' },
    ])

    const open = (path: string) => page.evaluate((path, id) => api.openChatPath(path, id), path, id)
    expect(await open('script.mjs')).toEqual({ success: false, error: 'File not found' })
    expect(await open(script)).toEqual({ success: true })
    // The test channel tells what was opened: the path that was refused isn't among it.
    expect((await app.tell({ do: 'recorded' })).opened).toEqual([script])
  } finally {
    await app.dispose()
    removeHome(home)
  }
})

const AGENTS = ['claude', 'codex', 'agy', 'opencode']
/**
 * The place in the list becomes part of the id: `codex` is at 1 and gets
 * `00000001-0000-4000-8000-000000000000`.
 */
const idOf = (agent: string) => `0000000${AGENTS.indexOf(agent)}-0000-4000-8000-000000000000`

// The script takes three messages: work on the first lasts until the test's file is there, on the
// second a second, on the third a minute. The file names carry the agent's name, so each agent is
// led by itself. Its `end-` file kills the parent process, which is the shell.
test('messages wait for every agent, and come back when its shell ends', async () => {
  const home = newHome()
  const script = join(home, 'script.mjs')
  writeFileSync(
    script,
    `${TOLD}
    export default async agent => {
      void told('end-' + agent.name).then(() => process.kill(process.ppid, 'SIGKILL'))
      for (const time of [told('answer-' + agent.name), 1000, 60_000]) {
        await agent.message()
        if (await agent.work(time)) agent.answer('Done')
      }
    }`,
  )
  // An own folder with its own records: the four sessions have to be there at the first start,
  // under known ids.
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const sessions = AGENTS.map(agent => ({ id: idOf(agent), name: agent, cwd: home, type: 'regular' }))
  const records = {
    workspaces: [{ id: 'w', name: 'work', path: home, createdAt: 1, sessions }],
    settings: { showHomeWorkspace: false, defaultShell: '/bin/bash', hasCompletedOnboarding: true },
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify(records))
  const app = await TestApplication.start({ userData, env: { HOME: home, ORVANE_AGENT_SCRIPT: script } })
  try {
    const page = await app.page()
    const followAgent = async (agent: string) => {
      const id = idOf(agent)
      const screen = async () => (await page.evaluate(id => api.getTerminalPreview(id, 40), id)).join('\n')
      const shows = (what: string, holds: (snapshot: ConversationSnapshot) => boolean) =>
        app.until(
          async () => holds((await page.evaluate(id => api.getConversation(id), id))!),
          `${what} in ${agent}`,
        )
      const send = (text: string) => page.evaluate((id, text) => api.sendChatMessage(id, text), id, text)
      await app.until(async () => (await screen()).includes('at-prompt>'), 'the shell')
      await page.evaluate((id, command) => api.writeTerminal(id, `${command}\r`), id, agent)
      // Each alternative is what some agent's screen says when it waits for a message.
      await app.until(
        async () => /\? for shortcuts|context left|ctrl\+p commands/.test(await screen()),
        `${agent} at rest`,
      )
      expect(await send('first')).toEqual({ status: 'sent' })
      await shows('work', ({ working }) => working)
      // The elements are awaited in order, so "second" is queued before "third".
      expect([await send('second'), await send('third')]).toEqual([
        { status: 'queued' },
        { status: 'queued' },
      ])
      writeFileSync(join(home, `answer-${agent}`), '')
      // An empty queue while the agent works means that "third" was taken, whose work lasts a
      // minute.
      await shows('the last message at work', ({ working, queued }) => working && queued.length === 0)
      // Nothing ends that minute of work before the shell dies, so this message stays in the
      // queue.
      expect(await send('never')).toEqual({ status: 'queued' })
      writeFileSync(join(home, `end-${agent}`), '')
      const killedAt = Date.now()
      await shows('what did not go', ({ unsent }) => unsent.length > 0)
      // Far less than the minute of work, so it is the end of the shell that brings the message
      // back.
      expect(Date.now() - killedAt).toBeLessThan(5000)
      expect(await page.evaluate(id => api.getConversation(id), id)).toMatchObject({
        working: false,
        queued: [],
        unsent: [{ text: 'never', reason: 'exited', message: 'Not sent: the shell in this session exited.' }],
      })
    }
    // All four run at the same time in one page; their ids keep them apart.
    await Promise.all(AGENTS.map(followAgent))
  } finally {
    await app.dispose()
    removeHome(home)
  }
})
