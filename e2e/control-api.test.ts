/*
 * Puts one started application through the same round of work twice, first over its HTTP API with
 * curl and then over MCP with a client. `curl` and `mcp` both turn a `Discovery` into an `Act`,
 * and `work` hands that `Act` a request and a tool call for the same step, so one script serves
 * both ways in. The page subscribes to relations, inbox and checklists before the first round and
 * keeps the latest lists in `heard`, where `work` looks for the effects of its calls. Results are
 * thus checked twice: in the text that came back and in the window.
 */
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { Checklist } from '../src/shared/organisation/checklists'
import type { InboxRequest } from '../src/shared/organisation/inbox'
import type { SessionRelation } from '../src/shared/organisation/relations'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/** The agent asks before it does anything. */
const SCRIPT = `export default async agent => {
  for (;;) {
    const task = await agent.message()
    const choice = await agent.choose('permission', { command: 'npm test' })
    if (await agent.work(300)) agent.answer(task + ': ' + choice)
  }
}`

/** What the page was told last. */
declare const heard: { relations: SessionRelation[]; inbox: InboxRequest[]; checklists: Checklist[] }

/**
 * Read from the file at `discoveryPath`. The cast checks nothing at run time; the comparison with
 * the state from `setControlApi` does.
 */
interface Discovery {
  url: string
  mcpUrl: string
  token: string
}

type Fields = Record<string, unknown>

/** One step of the work, as a request and as a tool. Answers what came back as text. */
type Act = (
  request: [method: string, path: string, body?: Fields],
  tool: [name: string, args: Fields],
) => Promise<string>

/**
 * Uses the request and ignores the tool. There is no `--fail`, so an HTTP error status does not
 * reject: its body comes back as text, and the expectations have to notice it. With `-d` alone,
 * curl labels the JSON as form data, and the API has to accept that.
 */
async function curl({ url, token }: Discovery): Promise<Act> {
  return async ([method, path, body]) => {
    const args = ['-sS', '-X', method, '-H', `Authorization: Bearer ${token}`]
    const data = body ? ['-d', JSON.stringify(body)] : []
    return (await promisify(execFile)('curl', [...args, ...data, url + path])).stdout
  }
}

/**
 * Uses the tool and ignores the request. It connects once, and the calls of a round share that
 * client. Only the first content part is returned, so an answer must have its text there.
 */
async function mcp({ mcpUrl, token }: Discovery): Promise<Act> {
  const client = new Client({ name: 'test', version: '1' })
  const headers = { Authorization: `Bearer ${token}` }
  await client.connect(new StreamableHTTPClientTransport(new URL(mcpUrl), { requestInit: { headers } }))
  return async (_, [name, args]) => {
    const { content } = await client.callTool({ name, arguments: args })
    return (content as [{ text: string }])[0].text
  }
}

test('curl and an MCP client each do a day’s work, and the window shows it', async () => {
  const home = newHome()
  const project = join(home, 'project')
  const script = join(home, 'script.mjs')
  mkdirSync(project)
  writeFileSync(script, SCRIPT)
  const env = {
    HOME: home,
    ORVANE_HOME: join(home, 'orvane'),
    ORVANE_AGENT_SCRIPT: script,
    CLAUDE_CONFIG_DIR: '',
  }
  const app = await TestApplication.start({ env })
  try {
    const page = await app.page()
    // `heard` goes on `globalThis` because later `waitForFunction` calls run separately in the
    // page and can't see this closure. Each listener replaces its whole list, so `heard` holds the
    // latest state and no history.
    await page.evaluate(() => {
      const lists: typeof heard = { relations: [], inbox: [], checklists: [] }
      Object.assign(globalThis, { heard: lists })
      api.onSessionRelations(relations => Object.assign(lists, { relations }))
      api.onInbox(inbox => Object.assign(lists, { inbox }))
      api.onChecklists(checklists => Object.assign(lists, { checklists }))
    })
    // Port 0 lets the system pick a free port, so the address is known only from the state that
    // comes back.
    const state = await page.evaluate(() =>
      api.setControlApi({ enabled: true, port: 0, aiFolderName: 'AI Work' }),
    )
    const discovery = JSON.parse(readFileSync(state.discoveryPath!, 'utf8')) as Discovery
    expect(discovery).toMatchObject({ url: state.url, mcpUrl: state.mcpUrl, token: state.token })
    // `connect.name` is "curl" or "mcp" and goes into titles and texts, so the second round can't
    // be satisfied by what the first one left in the window.
    for (const connect of [curl, mcp]) await work(await connect(discovery), page, project, connect.name)
    // The requests went with the sessions that they came from.
    expect((await app.tell({ do: 'recorded' })).badges).toEqual(['', '1', '', '1', ''])

    await app.quit()
    expect(existsSync(state.discoveryPath!)).toBe(false)
  } finally {
    // Runs after a failed expectation too, and before the home is removed, because the application
    // keeps its files there.
    await app.dispose()
    removeHome(home)
  }
})

async function work(act: Act, page: Page, path: string, name: string): Promise<void> {
  const sidebar = (text: string) => page.waitForSelector(`aside ::-p-text(${text})`)
  // Returns the id only once the sidebar shows the name, so the later steps work with a session
  // that the window knows.
  const open = async (name: string, more: Fields = {}): Promise<string> => {
    const input = { path, name, ...more }
    const opened = JSON.parse(await act(['POST', '/v1/sessions', input], ['open_session', input]))
    expect(opened).toMatchObject({ terminalStarted: true, session: { cwd: path, aiControlled: true } })
    await sidebar(name)
    return opened.session.id
  }
  const lead = await open(`Lead ${name}`)
  const worker = await open(`Worker ${name}`, { command: 'claude', role: 'work' })
  const session = { session_id: worker }
  // The lead was opened without a role and must be filtered out. `toMatchObject` compares array
  // lengths as well, so the worker of an earlier round must be closed by now.
  const listed = await act(['GET', '/v1/sessions?role=work'], ['list_sessions', { role: 'work' }])
  expect(JSON.parse(listed)).toMatchObject([{ id: worker, command: 'claude', role: 'work' }])

  // The same limit in two units: 10,000 milliseconds for the request, 10 seconds for the tool.
  const wait = () =>
    act(
      ['POST', `/v1/sessions/${worker}/wait`, { timeoutMs: 10_000 }],
      ['wait_for_idle', { ...session, timeout_seconds: 10 }],
    )
  const type = (input: Fields) =>
    act(['POST', `/v1/sessions/${worker}/input`, input], ['send_input', { ...session, ...input }])
  expect(await wait()).toContain('? for shortcuts')
  await type({ text: `Fix it for ${name}` })
  expect(await wait()).toContain('Do you want to proceed?')
  // While the agent asks for permission, text is met with `awaiting_input` and the question stays
  // open. The Enter that follows settles it.
  expect(await type({ text: 'No' })).toContain('awaiting_input')
  await type({ keys: ['enter'] })
  expect(await wait()).toContain(`Fix it for ${name}: `)
  // Three inputs were sent, the task, "No" and Enter, yet the total is 2.
  const turns = JSON.parse(await act(['GET', `/v1/sessions/${worker}/turns`], ['read_turns', session]))
  expect(turns).toMatchObject({ agent: 'claude', total: 2, working: false })
  expect(JSON.stringify(turns.turns)).toContain(`Fix it for ${name}: `)
  const screen = await act(
    ['GET', `/v1/sessions/${worker}/output?lines=5`],
    ['read_output', { ...session, lines: 5 }],
  )
  expect(screen).toContain('? for shortcuts')

  // This pair must exist before the worker is closed, or there would be nothing to hand over to
  // the successor.
  await act(
    ['POST', `/v1/sessions/${lead}/relations`, { child: worker }],
    ['add_session_relation', { session_id: lead, child_id: worker }],
  )
  const review = { kind: 'review', text: `Look at ${name}`, url: 'http://localhost:3000' }
  await act(
    ['POST', '/v1/inbox', { ...review, sessionId: worker }],
    ['inbox_notify', { ...review, ...session }],
  )
  const checklist = { title: `Release ${name}`, items: ['Fix it', 'Ship it'], project: path }
  await act(['POST', '/v1/checklists', checklist], ['checklist_create', checklist])
  // The title serves as the key and has to be encoded: "Release curl" becomes "Release%20curl".
  // Items count from 1, so item 1 is `items[0]`, which must be done below while `items[1]` is not.
  await act(
    ['POST', `/v1/checklists/${encodeURIComponent(checklist.title)}/items/1`, { done: true }],
    ['checklist_check', { checklist: checklist.title, item: 1 }],
  )
  // The function runs in the page, so ids and texts travel as arguments. The empty object before
  // them is the place for options.
  await page.waitForFunction(
    (lead, worker, text, title) =>
      heard.relations.some(({ from, to }) => from === lead && to === worker) &&
      heard.inbox.some(request => request.sessionId === worker && request.text === text) &&
      heard.checklists.some(list => list.title === title && list.items[0]!.doneAt && !list.items[1]!.doneAt),
    {},
    lead,
    worker,
    review.text,
    checklist.title,
  )

  const successor = await open(`Successor ${name}`)
  const closed = await act(
    ['DELETE', `/v1/sessions/${worker}?handTo=${successor}`],
    ['close_session', { ...session, hand_to: successor }],
  )
  // The request answers with JSON that holds `"handedOver":1`, the tool with a sentence. One
  // pattern takes both.
  expect(closed).toMatch(/"handedOver":1|^Closed\. 1 Related pair\(s\)/)
  // The pair lead and worker has become lead and successor, and the worker's name has left the
  // sidebar.
  await page.waitForFunction(
    (lead, successor, name) =>
      heard.relations.some(({ from, to }) => from === lead && to === successor) &&
      !document.querySelector('aside')!.textContent!.includes(name),
    {},
    lead,
    successor,
    `Worker ${name}`,
  )
}
