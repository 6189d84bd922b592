// A day's work with one of the agents' programs, as long as wanted: node day.mjs claude <minutes>
// Several sessions hear things from everywhere at once, while people look into panels, answer questions and make windows narrow.
// In the end each message must have arrived once and whole, in its own session's conversation, each question must have had its
// card, and each dot must have been right.
import { mkdirSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { wrongCards, wrongChat, wrongMessages } from './day/arrivals.mjs'
import { mixedConversations, strangers } from './day/conversations.mjs'
import {
  begun,
  desk,
  fault,
  faults,
  linesOf,
  linkOf,
  log,
  messages,
  minutes,
  program,
  read,
  sessions,
  time,
  trial,
  turnsOf,
  unclearForAll,
  walk,
  withHands,
} from './day/desk.mjs'
import { disturb, leftProcesses, Outsider } from './day/disturb.mjs'
import { wrongDots } from './day/dots.mjs'
import { workByHand } from './day/hands.mjs'
import { lookAtChat } from './day/questions.mjs'
import { beTold, QUESTIONS, tell, WAYS } from './day/telling.mjs'
import { watchDots } from './day/watch.mjs'
import { askApi } from './orvane.mjs'
import { Session, until } from './session.mjs'

const { day } = walk
const end = Date.now() + Number(minutes) * 60_000

/** With so much going on, a session that hears nothing for so long is stuck. */
const LONGEST_SILENCE_MS = 120_000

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
