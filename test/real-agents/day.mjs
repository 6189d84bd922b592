// A day's work with one of the agents' programs, as long as wanted: node day.mjs claude <minutes>
// Several sessions hear things from everywhere at once, while people look into panels, answer questions and make windows narrow.
// In the end each message must have arrived once and whole, in its own session's conversation, each question must have had its
// card, and each dot must have been right.
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { wrongDots } from './dots.mjs'
import { askApi, openPage, restart } from './orvane.mjs'
import { Phone } from './phone.mjs'
import { Session, until } from './session.mjs'

const [program, minutes = '60'] = process.argv.slice(2)
const { panels, day, ownStates } = await import(`./walks/${program}.mjs`)
const trial = join(process.env.HOME, '..')
const end = Date.now() + Number(minutes) * 60_000

const oneOf = list => list[Math.floor(Math.random() * list.length)]
const time = () => new Date().toISOString().slice(11, 23)
const log = (...words) => appendFileSync(`${trial}/day.log`, `${time()} ${words.join(' ')}\n`)
const linesOf = file =>
  existsSync(file)
    ? readFileSync(file, 'utf8')
        .split('\n')
        .filter(Boolean)
        .map(line => JSON.parse(line))
    : []

const PLAIN = [
  'Please have a look at the door',
  '/srv is full, what now?',
  'delete this word and jump to the end',
  '# A heading\n\n- and a point\n- and another',
  '@nobody: where is it?',
  'It ends in a backslash \\',
  `${'All of this stands in a single line. '.repeat(60)}The end.`,
  Array.from({ length: 40 }, (_, n) => `Point ${n + 1}`).join('\n'),
]
const WORK = ['long: 6', 'silent: 5', 'several', 'read: README.md', 'think', 'markdown', ...day.work]
const QUESTIONS = { 'permission: touch made-by-day': /touch made-by-day/, ...day.questions }

/** Choices after which it would ask no more, or end. */
const LASTING = /always|don't ask again|auto mode|exit|during this session/i

/** Orvane's window and a phone, which are gone for a moment when Orvane starts again. */
const desk = { page: await openPage(), isUp: true }
desk.phone = await Phone.pair(desk.page)

const messages = []
const sessions = []
const unclearForAll = []

/** What is on its way while Orvane ends may have arrived or not. */
async function tell(session, way, text, send) {
  const mark = `${session.letter}-${messages.length + 1}`
  const message = { mark, letter: session.letter, way, text: `${text}\n(${mark})`, at: Date.now() }
  messages.push(message)
  try {
    const answer = await send(message.text)
    message.waits = answer === 'queued'
    message.refusal = message.waits ? null : answer
  } catch (error) {
    message.isUnknown = true
    message.refusal = error.message
  }
  message.until = Date.now()
  log(mark, way, message.refusal ?? (message.waits ? 'waits' : 'sent'), JSON.stringify(text.slice(0, 40)))
  return message
}

const answerOf = ({ status, message, reason }) =>
  status === 'sent' ? null : status === 'queued' ? status : (message ?? reason ?? status ?? 'No word why')

const WAYS = {
  api: session => async text => {
    const { ok, answer } = await askApi('POST', `/v1/sessions/${session.id}/input`, JSON.stringify({ text }))
    if (!ok) return answer.error.message
    return answer.submitted === false ? 'not submitted' : null
  },
  chat: session => async text =>
    answerOf(await desk.page.evaluate((id, text) => api.sendChatMessage(id, text), session.id, text)),
  phone: session => async text => answerOf(await desk.phone.ask(session.id, 'send', { text })),
}

/** Each session has a person who has two hands, and others who don't wait for these. */
async function withHands(session, work) {
  while (session.hands) await session.hands
  session.hands = work().finally(() => {
    session.hands = null
  })
  return session.hands
}

async function stateOf(session) {
  const { answer } = await askApi('GET', `/v1/sessions/${session.id}`)
  return answer.session ?? answer
}
const rests = async session => {
  const { state, awaitingInput } = await stateOf(session)
  return state === 'idle' && !awaitingInput
}

/** While something else than its conversation may be on the screen, its dot has no meaning. */
async function unclear(session, work) {
  const span = { from: Date.now() }
  session.unclear.push(span)
  try {
    return await work()
  } finally {
    span.to = Date.now() + 2000
  }
}

/** Writes in the terminal, and presses Enter once the words stand there. */
const typeByHand = session =>
  withHands(session, async () => {
    if (!(await rests(session))) return
    await tell(session, 'terminal', 'typed by hand', async text => {
      const line = text.replace('\n', ' ')
      messages.at(-1).text = line
      for (const key of [...(day.beforeTyping ?? []), ...line]) {
        await desk.page.evaluate((id, key) => api.writeTerminal(id, key), session.id, key)
        await sleep(30)
      }
      const isThere = await until(async () => (await session.screen()).includes(/\(.*/.exec(line)[0]), 3)
      if (!isThere) return 'does not stand in its box'
      // An Enter right behind keys may count as a line of what is pasted.
      await sleep(500)
      await session.press('\r')
      return null
    })
  })

/** Opens a panel at rest. What others say meanwhile must not get lost in it. */
const lookIntoPanel = session =>
  withHands(session, async () => {
    if (!(await rests(session))) return
    const [name, keys] = oneOf(Object.entries(panels))
    log(session.letter, 'opens', name)
    await unclear(session, async () => {
      await session.press(...keys)
      await sleep(2000)
      await tell(session, 'api', 'said into a panel', WAYS.api(session))
      for (let presses = 0; presses < 4 && !(await isFree(session)); presses++) {
        await session.press('\x1b')
        await sleep(900)
      }
    })
  })

const isFree = async session =>
  (await tell(session, 'api', 'is anybody there?', WAYS.api(session))).refusal === null

/** Answers what is asked, now on its card, now on the phone, now in the terminal. */
async function answerQuestions(session) {
  while (!session.isOver) {
    await sleep(300)
    if (!desk.isUp) continue
    try {
      const card = (await desk.page.evaluate(id => api.getConversation(id, 1), session.id))?.prompt
      if (!card) continue
      session.cards.push({ at: Date.now(), text: JSON.stringify(card) })
      log(session.letter, 'is asked', card.kind, JSON.stringify(card.question.slice(0, 60)))
      await sleep(500 + Math.random() * 2500)
      if (Math.random() < 0.5) await tell(session, 'api', 'this is no answer', WAYS.api(session))
      await withHands(session, () => answer(session, card))
      await sleep(700)
    } catch (error) {
      log(session.letter, 'could not be answered:', error.message)
    }
  }
}

async function answer(session, { signature, options, multi, answerable }) {
  const choice = oneOf(options.filter(one => !one.custom && !one.escape && !LASTING.test(one.label)))
  const reply = multi
    ? { signature, optionIndices: [choice?.index] }
    : { signature, optionIndex: choice?.index }
  const way = answerable && choice ? oneOf(['card', 'phone', 'terminal']) : 'terminal'
  session.answeredAt.push(Date.now())
  if (way === 'terminal') {
    const now = await desk.page.evaluate(id => api.getConversation(id, 1), session.id)
    if (now?.prompt?.signature !== signature) return
    const steps = choice ? choice.index - now.prompt.options.findIndex(({ selected }) => selected) : 0
    await session.press(...Array(Math.abs(steps)).fill(steps < 0 ? '\x1b[A' : '\x1b[B'), '\r')
  } else if (way === 'phone') await desk.phone.ask(session.id, 'answer', { answer: reply })
  else await desk.page.evaluate((id, reply) => api.answerPrompt(id, reply), session.id, reply)
  log(session.letter, 'was answered by', way, choice?.label)
}

async function beTold(session) {
  while (!session.isOver) {
    await sleep(500 + Math.random() * 5000)
    if (!desk.isUp) continue
    const text = oneOf([...PLAIN, ...WORK, ...WORK])
    const way = oneOf(Object.keys(WAYS))
    await tell(session, way, text, WAYS[way](session))
  }
}

async function workByHand(session) {
  while (!session.isOver) {
    await sleep(5000 + Math.random() * 15_000)
    if (!desk.isUp) continue
    try {
      await oneOf([typeByHand, typeByHand, lookIntoPanel, makeAsk, makeAsk, resize])(session)
    } catch (error) {
      log(session.letter, 'hands:', error.message)
    }
  }
}

function makeAsk(session) {
  return tell(session, 'chat', oneOf(Object.keys(QUESTIONS)), WAYS.chat(session))
}

async function resize(session) {
  const [columns, rows] = [oneOf([49, 80, 200]), oneOf([14, 30, 50])]
  log(session.letter, `has ${columns} columns and ${rows} rows`)
  await desk.page.evaluate((id, ...size) => api.resizeTerminal(id, ...size), session.id, columns, rows)
}

/** A schedule opens a session of its own for each of its runs. */
async function runSchedules() {
  for (let run = 1; Date.now() < end; run++) {
    await sleep(60_000)
    if (!desk.isUp) continue
    await tell({ letter: 'S' }, 'schedule', 'markdown', async prompt => {
      const job = { name: `Job ${run}`, schedule: '0 0 1 1 *', cwd: `${process.env.HOME}/shop`, runNow: true }
      const { ok, answer } = await askApi(
        'POST',
        '/v1/crons',
        JSON.stringify({ ...job, prompt, agent: program }),
      )
      return ok ? null : answer.error.message
    })
  }
}

async function open({ letter, folder = 'shop', command = program }) {
  const more = { path: `${process.env.HOME}/${folder}`, name: letter, prompt: 'Hello' }
  const session = await Session.open(desk.page, program, command, more)
  const before = sessions.findIndex(one => one.letter === letter)
  const facts = { letter, folder, command, unclear: [], answeredAt: [], cards: [], dots: [], says: [] }
  Object.assign(session, facts, before >= 0 && { formerly: sessions[before] })
  sessions.splice(before < 0 ? sessions.length : before, before < 0 ? 0 : 1, session)
  session.lives = Promise.all([beTold(session), workByHand(session), answerQuestions(session)])
  return session
}

/** Each change, with the time at which the page heard of it: this process may be late itself. */
const takeDots = () => {
  if (!window.heardDots) {
    window.heardDots = []
    const hear = message => window.heardDots.push({ at: Date.now(), ...message })
    api.onSessionScreenStatus(hear)
    api.getSessionScreenStatuses().then(hear)
  }
  return window.heardDots.splice(0)
}

/** What a program says twice, something that was too short to be seen lay between. */
function note(session, list, { at, state }) {
  const last = session[list].at(-1)
  if (!state || (state === last?.state && (list === 'dots' || at === last.at))) return
  session[list].push({ at, state })
  log(session.letter, list === 'dots' ? 'has the dot' : 'says that it is', state)
}

async function watchDots() {
  while (!desk.isOver) {
    await sleep(50)
    for (const { id, ...one } of ownStates?.() ?? []) {
      const session = sessions.find(session => session.id === id)
      if (session) note(session, 'says', one)
    }
    const heard = desk.isUp ? await desk.page.evaluate(takeDots).catch(() => []) : []
    for (const { at, reset, changes } of heard)
      for (const session of sessions) {
        const change = changes.find(({ sessionId }) => sessionId === session.id)
        note(session, 'dots', { at, state: change?.state ?? (reset && 'idle') })
      }
  }
}

/** Orvane is quit or dies, and starts again; each session must go on with its own conversation. */
async function startAgain(dies) {
  log(dies ? 'Orvane dies' : 'Orvane is quit')
  const span = { from: Date.now() - 2000 }
  unclearForAll.push(span)
  desk.isUp = false
  await restart({ dies })
  desk.page = await openPage()
  for (const session of sessions) {
    session.page = desk.page
    await session.ask('POST', '/focus')
  }
  await sleep(10_000)
  span.to = Date.now()
  desk.isUp = true
  log('Orvane is back')
}

async function closeOne() {
  const session = oneOf(sessions)
  log(session.letter, 'is closed, and begins anew')
  session.isOver = true
  session.closedAt = Date.now()
  await session.ask('DELETE')
  await open(session)
}

async function disturb() {
  while (Date.now() < end - 60_000) {
    await sleep(90_000 + Math.random() * 60_000)
    await oneOf([() => startAgain(false), () => startAgain(true), closeOne])().catch(error =>
      log('disturbing:', error.message),
    )
  }
}

/** What went wrong so far, in plain words. */
function wrongs() {
  const marked = linesOf(`${trial}/model/marked.jsonl`)
  const turns = linesOf(`${trial}/model/turns.jsonl`)
  const found = []
  for (const { mark, letter, way, text, refusal, isUnknown, waits, until: settled, at } of messages) {
    const heard = marked.filter(one => one.mark === mark)
    const say = what => found.push(`${new Date(at).toISOString().slice(11, 23)} ${mark} (${way}) ${what}`)
    const times = heard.reduce((sum, one) => sum + one.times - 0, 0)
    if (times > 1) say(`arrived ${times} times`)
    else if (times === 1 && refusal && !isUnknown) say(`was refused, but arrived: ${refusal}`)
    else if (times === 0 && refusal === null && (desk.isOver || (!waits && Date.now() - settled > 60_000)))
      say('counts as sent, but never arrived')
    const [first] = heard
    if (first && !first.text.includes(text.trim()))
      say(`was changed: ${JSON.stringify(first.text.slice(0, 200))}`)
    if (
      first &&
      letter !== 'S' &&
      first.text.trim() !== text.trim() &&
      /\([A-Z]-\d+\)[\s\S]*\([A-Z]-\d+\)/.test(first.text)
    )
      say(`arrived together with others: ${JSON.stringify(first.text.slice(0, 200))}`)
  }
  for (const session of sessions) {
    const isOwn = ({ said }) => said.includes(`(${session.letter}-`)
    const conversations = new Set(turns.filter(isOwn).map(({ conversation }) => conversation))
    const own = turns.filter(one => conversations.has(one.conversation)).sort((a, b) => a.from - b.from)
    const unclear = [...session.unclear, ...unclearForAll]
    found.push(...wrongDots({ ...session, name: session.letter, turns: own, unclear }))
    for (const [index, { said, to, uses }] of own.entries()) {
      const question = Object.entries(QUESTIONS).find(([text]) => said.startsWith(text))?.[1]
      const next = own[index + 1]?.from ?? Date.now()
      if (!question || uses.length === 0 || next - to < 3000) continue
      const card = session.cards.find(({ at }) => at > to && at < next)
      if (!card)
        found.push(
          `${new Date(to).toISOString().slice(11, 23)} ${session.letter}: "${said.trim()}" had no card`,
        )
      else if (!question.test(card.text))
        found.push(`${session.letter}: the card for "${said.trim()}" says ${card.text.slice(0, 300)}`)
    }
  }
  return found
}

/** Each session is linked to the conversation in which its last message is. */
async function strangers() {
  const workspaces = await desk.page.evaluate(() => api.getWorkspaces())
  const links = new Map(workspaces.flatMap(one => one.sessions).map(one => [one.id, one.cliSessionId]))
  const marked = linesOf(`${trial}/model/marked.jsonl`)
  return sessions.flatMap(({ id, letter }) => {
    const last = marked.findLast(({ mark }) => mark.startsWith(`${letter}-`))
    return last?.conversation === links.get(id)
      ? []
      : `${letter} is linked to ${links.get(id)}, but its last message is in ${last?.conversation}`
  })
}

for (const one of day.sessions) {
  if (one.folder) mkdirSync(`${process.env.HOME}/${one.folder}`, { recursive: true })
  await open(one)
}
const seen = watchDots()
const others = [runSchedules(), ...(day.isDisturbed ? [disturb()] : [])]
const told = new Set()
while (Date.now() < end) {
  await sleep(Math.min(60_000, Math.max(0, end - Date.now())))
  const all = wrongs()
  console.log(`${time()} ${messages.length} messages, ${all.length} things wrong`)
  for (const one of all) if (!told.has(one)) console.log(`  ${one}`)
  for (const one of all) told.add(one)
}
await Promise.all(others)
for (const session of sessions) session.isOver = true
await Promise.all(sessions.map(({ lives }) => lives))
// What waits in queues goes out now.
await sleep(65_000)
desk.isOver = true
await seen
const all = [...wrongs(), ...(await strangers())]
console.log(
  `\n${messages.length} messages in ${minutes} minutes, of which ${messages.filter(one => one.refusal).length} were refused; ${all.length} things went wrong.`,
)
for (const one of all) console.log(`- ${one}`)
await desk.page.browser().disconnect()
process.exit(all.length > 0 ? 1 : 0)
