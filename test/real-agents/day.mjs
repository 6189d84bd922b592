// A day's work with one of the agents' programs, as long as wanted: node day.mjs claude <minutes>
// Several sessions hear things from everywhere at once, while people look into panels, answer questions and make windows narrow.
// In the end each message must have arrived once and whole, in its own session's conversation, each question must have had its
// card, and each dot must have been right.
import { appendFileSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { wrongCards, wrongChat, wrongMessages } from './arrivals.mjs'
import { mixedConversations, strangers } from './conversations.mjs'
import { disturb, leftProcesses, Outsider } from './disturb.mjs'
import { wrongDots } from './dots.mjs'
import { askApi, openPage } from './orvane.mjs'
import { Phone } from './phone.mjs'
import { Session, until } from './session.mjs'

const [program, minutes = '60'] = process.argv.slice(2)
const { newConversation, panels, day, ownStates, stateInTitle } = await import(`./walks/${program}.mjs`)
const trial = join(process.env.HOME, '..')
const end = Date.now() + Number(minutes) * 60_000

const oneOf = list => list[Math.floor(Math.random() * list.length)]
const time = () => new Date().toISOString().slice(11, 23)
const log = (...words) => appendFileSync(`${trial}/day.log`, `${time()} ${words.join(' ')}\n`)
const known = new Map()
/** Of a log that only grows. */
function linesOf(file) {
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0
  if (size === 0) return []
  if (size !== known.get(file)?.size) {
    const text = readFileSync(file, 'utf8')
    const lines = text.split('\n').filter(Boolean)
    known.set(file, { size, lines: lines.map(line => JSON.parse(line)) })
  }
  return known.get(file).lines
}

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
/** With all that their cards must say. */
const QUESTIONS = { 'permission: touch made-by-day': ['touch made-by-day'], ...day.questions }

/** Whoever sees so many messages wait sends no more. */
const MANY = 5
/** With so much going on, a session that hears nothing for so long is stuck. */
const LONGEST_SILENCE_MS = 120_000

/** Choices after which it would ask no more, or end, or hear no answer. */
const LASTING = /always|don't ask again|auto mode|exit|during this session|^cancel/i

/** Orvane's window and a phone, which are gone for a moment when Orvane starts again. */
const desk = { page: await openPage(), isUp: true }
desk.phone = await Phone.pair(desk.page)

const messages = []
const sessions = []
const unclearForAll = []
/** How many conversations people have begun in the session with this letter. */
const begun = {}
/** What was seen to be wrong at once. */
const faults = []

function fault(session, what) {
  log(session.letter, 'WRONG:', what)
  faults.push(`${time()} ${session.letter} ${what}`)
}

/** Parts arrive within something else, such as a file. */
function write(session, way, text, isPart = false) {
  const mark = `${session.letter}-${messages.length + 1}`
  const whole = `${text}${isPart ? ' ' : '\n'}(${mark})`
  const message = { mark, way, text: whole, isPart, columns: session.columns, at: Date.now() }
  messages.push(message)
  return message
}

/** What is on its way while Orvane ends may have arrived or not. */
async function tell(session, way, text, send) {
  const message = write(session, way, text)
  try {
    const answer = await send(message.text)
    message.waits = answer === 'queued'
    message.refusal = message.waits ? null : answer
  } catch (error) {
    message.isUnknown = true
    message.refusal = error.message
  }
  message.until = Date.now()
  if (session.closedAt) message.isUnknown = true
  log(
    message.mark,
    way,
    message.refusal ?? (message.waits ? 'waits' : 'sent'),
    JSON.stringify(text.slice(0, 40)),
  )
  return message
}

const answerOf = ({ status, message, reason }) =>
  status === 'sent' ? null : status === 'queued' ? status : (message ?? reason ?? status ?? 'No word why')

/** As agents are told to do with a text that still stands in the box. */
async function sendWhatStands(session) {
  log(session.letter, 'was not sent yet')
  const pressEnter = () =>
    session.ask('POST', '/input', { keys: ['enter'] }).catch(() => ({ submitted: false }))
  const isSent = await until(async () => (await pressEnter()).submitted !== false || sleep(1000, false), 60)
  return isSent ? null : 'not submitted'
}

const WAYS = {
  api: session => async text => {
    const { ok, answer } = await askApi('POST', `/v1/sessions/${session.id}/input`, JSON.stringify({ text }))
    if (!ok) return answer.error.message
    return answer.submitted === false ? sendWhatStands(session) : null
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

const read = (session, limit) =>
  desk.page.evaluate((id, limit) => api.getConversation(id, limit), session.id, limit)
const turnsOf = session => {
  const turns = linesOf(`${trial}/model/turns.jsonl`)
  const isOwn = ({ said }) => said.includes(`(${session.letter}-`)
  const conversations = new Set(turns.filter(isOwn).map(({ conversation }) => conversation))
  const { openedAt, closedAt = Infinity } = session
  return turns
    .filter(({ conversation, from }) => conversations.has(conversation) && from > openedAt && from < closedAt)
    .sort((a, b) => a.from - b.from)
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

const CLEAR_BOX = '\x15'

const beginToType = async session => session.press(...(session.keysBefore?.(await session.screen()) ?? []))

/** Begins to write and thinks it over. Nobody else's words may join these. */
const hesitate = session =>
  withHands(session, async () => {
    if (!(await rests(session))) return
    log(session.letter, 'holds half a thought')
    await beginToType(session)
    await session.press('half a thought')
    await sleep(5000)
    if (!desk.isUp) return
    const box = (await session.screen()).split('\n').find(row => row.includes('half a thought'))
    if (!/half a thought\s*$/.test(box ?? '')) fault(session, `had half a thought in its box, and now ${box}`)
    await session.press(CLEAR_BOX)
  })

/** What was stopped early stands in its box again. The person sends it once more. */
const stop = session =>
  withHands(session, async () => {
    if ((await session.dot()) !== 'working') return
    const way = oneOf(['chat', 'phone', 'terminal'])
    log(session.letter, 'is stopped by', way)
    // Its model may not have heard of it yet.
    session.unclear.push({ from: Date.now() - 1000, to: Date.now() })
    if (way === 'chat') await desk.page.evaluate(id => api.interruptChat(id), session.id)
    else if (way === 'phone') await desk.phone.ask(session.id, 'interrupt', {})
    else await session.press('\x1b')
    await sleep(1000)
    const said = turnsOf(session).at(-1)?.said ?? ''
    const draft = await desk.page.evaluate((id, said) => api.takeTerminalDraft(id, said), session.id, said)
    log(session.letter, 'has in its box:', JSON.stringify(draft).slice(0, 100))
    if (draft.status === 'empty') return
    const stopped = messages.find(({ mark }) => said.includes(`(${mark})`))
    if (stopped) stopped.stops = (stopped.stops ?? 0) + 1
    if (draft.status !== 'moved') return session.press('\r')
    await until(async () => ['sent', 'queued'].includes((await send(session, draft.text)).status), 20)
  })

const send = (session, text) =>
  desk.page.evaluate((id, text) => api.sendChatMessage(id, text), session.id, text)

/** Tells the program itself something, such as to begin anew. */
const command = session =>
  withHands(session, async () => {
    if (Math.random() < 0.7) return
    const text = oneOf(day.commands)
    if (text === newConversation[0]) begun[session.letter]++
    const way = oneOf(Object.keys(WAYS))
    log(session.letter, 'is commanded by', way, text, (await WAYS[way](session)(text)) ?? '')
  })

/** Goes to a new conversation or back to the one before, or has this one summed up. */
function changeConversation(session) {
  return withHands(session, async () => {
    if (!(await rests(session))) return
    const link = await linkOf(session.id)
    const { begins, keys } = oneOf(day.changes(session.formerLink))
    log(session.letter, 'types', keys[0])
    if (begins) begun[session.letter]++
    if (keys[0] !== '/compact') session.formerLink = link
    await unclear(session, async () => {
      await session.press(...keys)
      await sleep(3000)
    })
    session.begunAt = Date.now()
  })
}

async function linkOf(id) {
  const workspaces = await desk.page.evaluate(() => api.getWorkspaces())
  return workspaces.flatMap(({ sessions }) => sessions).find(one => one.id === id)?.cliSessionId
}

/** Sends a file along, which has a mark of its own. */
async function sendFile(session) {
  const way = oneOf(['chat', 'phone'])
  const file = write(session, 'file', 'This stands in the file', true)
  const { path } =
    way === 'phone'
      ? await desk.phone.attach(session.id, 'note.txt', file.text)
      : await desk.page.evaluate(
          text => api.saveChatAttachment('note.txt', new TextEncoder().encode(text)),
          file.text,
        )
  const { refusal, waits, isUnknown, until } = await tell(
    session,
    way,
    `@${path} Please read this`,
    WAYS[way](session),
  )
  // Some leave it to their model whether it reads the file.
  Object.assign(file, { refusal, waits, isUnknown: isUnknown || !day.readsFiles, until })
}

/** Writes in the terminal, and presses Enter once the words stand there. */
const typeByHand = session =>
  withHands(session, async () => {
    if (!(await rests(session))) return
    await tell(session, 'terminal', 'typed by hand', async text => {
      const line = text.replace('\n', ' ')
      messages.find(one => one.text === text).text = line
      await beginToType(session)
      for (const key of line) {
        await desk.page.evaluate((id, key) => api.writeTerminal(id, key), session.id, key)
        await sleep(30)
      }
      const isThere = await until(async () => (await session.screen()).includes(/\(.*/.exec(line)[0]), 3)
      if (!isThere) {
        await session.press(CLEAR_BOX)
        return 'does not stand in its box'
      }
      // An Enter right behind keys may count as a line of what is pasted.
      await sleep(500)
      await session.press('\r')
      if (!desk.isUp) throw new Error('Orvane ended meanwhile')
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
      const isTold = keys[0].startsWith('/') && Math.random() < 0.5
      if (!isTold) {
        await beginToType(session)
        await session.press(...keys)
      } else if ((await send(session, keys[0])).status === 'queued') {
        // It opens once the messages before it have gone.
        await until(async () => (await read(session, 1)).queued.length === 0, 60)
      }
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

/** Answers what is asked, now on its card, now on the phone, now in the terminal, and sends again what couldn't go. */
async function lookAtChat(session) {
  while (!desk.isOver && !session.closedAt) {
    await sleep(300)
    if (!desk.isUp) continue
    try {
      const { prompt, unsent, queued } = (await read(session, 1)) ?? {}
      session.waiting = queued?.length ?? 0
      for (const { id, text, reason } of unsent ?? []) {
        const message = messages.find(({ mark }) => text.includes(`(${mark})`))
        log(session.letter, 'had', message?.mark, 'left:', reason)
        // Nobody knows whether it was sent.
        const isUnknown = reason === 'left_input'
        if (isUnknown && message) message.isUnknown = true
        const request = isUnknown ? 'discardQueuedChat' : 'sendQueuedChatNow'
        const result = await desk.page.evaluate((name, ...ids) => api[name](...ids), request, session.id, id)
        if (result.status === 'rejected') await sleep(2000)
      }
      if (!prompt) continue
      const words = JSON.stringify(prompt, null, 1).replaceAll('\\n', '\n')
      session.cards.push({ at: Date.now(), text: words })
      log(session.letter, 'is asked', prompt.kind, JSON.stringify(prompt.question.slice(0, 60)))
      await sleep(500 + Math.random() * 2500)
      if (Math.random() < 0.5) await tell(session, 'api', 'this is no answer', WAYS.api(session))
      await withHands(session, () => answer(session, prompt))
      await sleep(700)
    } catch (error) {
      log(session.letter, 'could not be answered:', error.message)
    }
  }
}

async function answer(session, { signature, kind, options, multi, answerable }) {
  const choice = oneOf(options.filter(one => !one.custom && !one.escape && !LASTING.test(one.label)))
  const way = answerable && choice ? oneOf(['card', 'phone', ...(multi ? [] : ['terminal'])]) : 'terminal'
  const at = Date.now()
  session.answeredAt.push(at)
  // Somebody has opened a panel and left it there.
  if (kind === 'menu' && !/^yes/i.test(choice?.label)) return session.press('\x1b')
  if (way === 'terminal') return answerByKeys(session, signature, choice, at)
  const own =
    kind === 'question' && options.some(({ custom }) => custom) && Math.random() < 0.3
      ? write(session, way, 'in words of my own', true)
      : null
  const reply = {
    signature,
    ...(own && { customText: own.text }),
    ...(multi ? { optionIndices: [choice.index] } : !own && { optionIndex: choice.index }),
  }
  const result =
    way === 'phone'
      ? await desk.phone.ask(session.id, 'answer', { answer: reply })
      : await desk.page.evaluate((id, reply) => api.answerPrompt(id, reply), session.id, reply)
  log(session.letter, 'was answered by', way, own?.text ?? choice.label, result.status, result.message ?? '')
  const isAnswered = result.status === 'answered'
  if (own) Object.assign(own, { refusal: isAnswered ? null : result.message, until: Date.now() })
  else if (isAnswered && kind === 'question') session.answers.push({ at, label: choice.label })
}

/** Moves to the choice, or takes the one that is marked. Several that can only be ticked in the terminal are declined. */
async function answerByKeys(session, signature, choice, at) {
  const now = (await read(session, 1))?.prompt
  if (now?.signature !== signature) return
  if (now.multi) return session.press('\x1b')
  const steps = choice ? choice.index - now.options.findIndex(({ selected }) => selected) : 0
  await session.press(...Array(Math.abs(steps)).fill(steps < 0 ? '\x1b[A' : '\x1b[B'), '\r')
  log(session.letter, 'was answered by keys', choice?.label)
  if (choice && now.kind === 'question') session.answers.push({ at, label: choice.label })
}

async function beTold(session) {
  while (!session.isOver) {
    // Now and then, it is left alone.
    await sleep(Math.random() < 0.1 ? 20_000 : 500 + Math.random() * 5000)
    if (!desk.isUp || session.waiting > MANY) continue
    const text = oneOf([...PLAIN, ...WORK, ...WORK])
    const way = oneOf(Object.keys(WAYS))
    await tell(session, way, text, WAYS[way](session))
  }
}

const HANDS = [typeByHand, hesitate, lookIntoPanel, lookIntoPanel, makeAsk, makeAsk, sendFile, resize, stop]
if (day.commands) HANDS.push(command)
if (day.changes) HANDS.push(changeConversation)

async function workByHand(session) {
  while (!session.isOver) {
    await sleep(5000 + Math.random() * 15_000)
    if (!desk.isUp) continue
    try {
      await oneOf(HANDS)(session)
    } catch (error) {
      log(session.letter, 'hands:', error.message)
    }
  }
}

function makeAsk(session) {
  return tell(session, 'chat', oneOf(Object.keys(QUESTIONS)), WAYS.chat(session))
}

async function resize(session) {
  const [columns, rows] = [oneOf([49, 49, 80, 200, 200]), oneOf([14, 30, 50])]
  await desk.page.evaluate((id, ...size) => api.resizeTerminal(id, ...size), session.id, columns, rows)
  await sleep(500)
  const { cols } = await session.ask('GET', '/output')
  log(session.letter, `has ${cols} columns and ${rows} rows`)
  if (cols !== columns) fault(session, `has ${cols} columns, not ${columns}`)
  session.columns = cols
}

/** A schedule opens a session of its own for each of its runs. */
async function runSchedules() {
  let last
  for (let run = 1; Date.now() < end; run++) {
    await sleep(60_000)
    if (!desk.isUp) continue
    if (last) await askApi('DELETE', `/v1/sessions/${last}`)
    await tell({ letter: 'S' }, 'schedule', 'markdown', async prompt => {
      const job = { name: `Job ${run}`, schedule: '0 0 1 1 *', cwd: `${process.env.HOME}/shop`, runNow: true }
      const { ok, answer } = await askApi(
        'POST',
        '/v1/crons',
        JSON.stringify({ ...job, prompt, agent: program }),
      )
      last = answer.run?.sessionId
      return ok ? null : answer.error.message
    })
  }
}

async function open({ letter, folder = 'shop', command = program, keysBefore }) {
  const more = { path: `${process.env.HOME}/${folder}`, name: letter, prompt: 'Hello' }
  const session = await Session.open(desk.page, program, command, more)
  const before = sessions.findIndex(one => one.letter === letter)
  const seen = { unclear: [], answeredAt: [], answers: [], cards: [], dots: [], says: [] }
  const facts = { letter, folder, command, keysBefore, ...seen }
  Object.assign(session, facts, before >= 0 && { formerly: sessions[before] })
  begun[letter] = (begun[letter] ?? 0) + 1
  session.openedAt = session.begunAt = Date.now()
  sessions.splice(before < 0 ? sessions.length : before, before < 0 ? 0 : 1, session)
  session.lives = Promise.all([beTold(session), workByHand(session)])
  session.looks = lookAtChat(session)
  return session
}

/** Each change, and each title of a terminal, with the time at which the page heard of it: this process may be late itself. */
const takeDots = ids => {
  const hear = message => window.heardDots.push({ at: Date.now(), changes: [], ...message })
  if (!window.heardDots) {
    window.heardDots = []
    window.heardTitles = new Set()
    api.onSessionScreenStatus(hear)
    api.getSessionScreenStatuses().then(hear)
  }
  for (const id of ids.filter(id => !window.heardTitles.has(id))) {
    window.heardTitles.add(id)
    api.onTerminalData(id, data => {
      const title = data.split('\x1b]0;').slice(1).at(-1)?.split('\x07')[0]
      if (title !== undefined) hear({ id, title })
    })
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
    const askedAt = Date.now()
    const ids = stateInTitle ? sessions.map(({ id }) => id) : []
    const heard = desk.isUp ? await desk.page.evaluate(takeDots, ids).catch(() => []) : []
    for (const { at, reset, changes, id, title } of heard)
      for (const session of sessions) {
        // After a start of Orvane, no title is known.
        const says = stateInTitle && (reset ? 'unknown' : session.id === id && stateInTitle(title))
        if (says && says !== session.says.at(-1)?.state) note(session, 'says', { at, state: says })
        const change = changes.find(({ sessionId }) => sessionId === session.id)
        note(session, 'dots', { at, state: change?.state ?? (reset && 'idle') })
      }
    desk.heardAt = askedAt
  }
}

/** Each session shows its own conversation. What was said last may be on its way into the chat. */
async function checkConversations() {
  const look = async session => ({
    link: await linkOf(session.id),
    chat: JSON.stringify(await read(session, 50)),
  })
  const find = () => strangers(sessions, markedSoFar(), look, desk.diedAt)
  if (await until(async () => (await find()).length === 0, 3)) return
  for (const [session, what] of await find()) fault(session, what)
}

/** What was still on its way to a session that is closed may have arrived or not. */
function forget({ letter, closedAt, unclear }) {
  unclear.push({ from: closedAt - 1000 })
  for (const message of messages) {
    const mayBeLost = message.waits || Date.now() - message.until < 5000
    if (message.mark.startsWith(`${letter}-`) && mayBeLost) message.isUnknown = true
  }
}

async function tellOutsider() {
  desk.outsider = new Outsider(program, `${process.env.HOME}/shop`)
  begun[desk.outsider.letter] = 1
  while (Date.now() < end) {
    await sleep(20_000)
    await tellOutside('markdown')
  }
}

const tellOutside = text => tell(desk.outsider, 'outside', text, text => desk.outsider.type(text))

/** In the end, each still answers, and what is closed leaves nothing behind. */
async function closeAll() {
  for (const session of sessions) {
    const { refusal } = await tell(session, 'api', 'is anybody still there?', WAYS.api(session))
    if (refusal !== null) fault(session, `takes no message in the end: ${refusal}`)
  }
  await sleep(10_000)
  await checkConversations()
  const open = await desk.page.evaluate(() => api.getWorkspaces())
  for (const { id } of open.flatMap(({ sessions }) => sessions)) await askApi('DELETE', `/v1/sessions/${id}`)
  await sleep(5000)
  if (desk.outsider) await tellOutside('the others are closed')
  await sleep(3000)
  faults.push(...leftProcesses(program, day.shared).map(one => `This was left running: ${one}`))
}

const markedSoFar = () => linesOf(`${trial}/model/marked.jsonl`)

/** With those that were closed before it. */
const lives = session => [...(session.formerly ? lives(session.formerly) : []), session]

/** What went wrong so far, in plain words. */
function wrongs() {
  const found = [...faults, ...wrongMessages(messages, markedSoFar(), desk.isOver)]
  for (const session of sessions.flatMap(lives)) {
    const turns = turnsOf(session)
    const unclear = [...session.unclear, ...unclearForAll]
    found.push(...wrongDots({ ...session, name: session.letter, turns, unclear, heardAt: desk.heardAt }))
    found.push(...wrongCards({ ...session, turns, unclear }, QUESTIONS))
    const lastAt = Math.max(session.begunAt, turns.at(-1)?.to ?? 0)
    if (!desk.isOver && !session.closedAt && Date.now() - lastAt > LONGEST_SILENCE_MS)
      found.push(`${session.letter} has heard nothing since ${new Date(lastAt).toISOString().slice(11, 19)}`)
  }
  return [...found, ...mixedConversations(markedSoFar(), begun)]
}

/** Whether each chat shows what was said. */
async function wrongChats() {
  const found = []
  for (const session of sessions)
    found.push(...wrongChat({ ...session, turns: turnsOf(session) }, await read(session, 2000)))
  return found
}

for (const one of day.sessions) {
  if (one.folder) mkdirSync(`${process.env.HOME}/${one.folder}`, { recursive: true })
  await open(one)
}
const seen = watchDots()
const context = { desk, sessions, end, log, tell, open, forget, withHands, unclearForAll, checkConversations }
const others = [runSchedules(), ...(day.isDisturbed ? [disturb(context), tellOutsider()] : [])]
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
// What waits goes out now.
const isDone = async session => {
  const { working, prompt, queued, unsent } = await read(session, 1)
  return !working && !prompt && queued.length + unsent.length === 0
}
const areDone = async () => (await Promise.all(sessions.map(isDone))).every(Boolean)
if (!(await until(async () => (await areDone()) && (await sleep(3000, true)) && areDone(), 180)))
  console.log('Some sessions did not come to rest within three minutes.')
const chats = await wrongChats()
await closeAll()
desk.isOver = true
await Promise.all([seen, ...sessions.map(({ looks }) => looks)])
const all = [...wrongs(), ...chats]
console.log(
  `\n${messages.length} messages in ${minutes} minutes, of which ${messages.filter(one => one.refusal).length} were refused; ${all.length} things went wrong.`,
)
for (const one of all) console.log(`- ${one}`)
await desk.page.browser().disconnect()
process.exit(all.length > 0 ? 1 : 0)
