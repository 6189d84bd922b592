// What everybody knows who takes part in the day: the sessions, what they were told, and how to look at them.
import { appendFileSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { askApi, openPage } from '../orvane.mjs'
import { Phone } from '../phone.mjs'

export const [program, minutes = '60'] = process.argv.slice(2)
export const walk = await import(`../walks/${program}.mjs`)
export const trial = join(process.env.HOME, '..')

export const oneOf = list => list[Math.floor(Math.random() * list.length)]
export const time = () => new Date().toISOString().slice(11, 23)
export const log = (...words) => appendFileSync(`${trial}/day.log`, `${time()} ${words.join(' ')}\n`)
const known = new Map()
/** Of a log that only grows. */
export function linesOf(file) {
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0
  if (size === 0) return []
  if (size !== known.get(file)?.size) {
    const text = readFileSync(file, 'utf8')
    const lines = text.split('\n').filter(Boolean)
    known.set(file, { size, lines: lines.map(line => JSON.parse(line)) })
  }
  return known.get(file).lines
}

/** Orvane's window and a phone, which are gone for a moment when Orvane starts again. */
export const desk = { page: await openPage(), isUp: true }
desk.phone = await Phone.pair(desk.page)

export const messages = []
export const sessions = []
export const unclearForAll = []
/** How many conversations people have begun in the session with this letter. */
export const begun = {}
/** What was seen to be wrong at once. */
export const faults = []

export function fault(session, what) {
  log(session.letter, 'WRONG:', what)
  faults.push(`${time()} ${session.letter} ${what}`)
}

/** Each session has a person who has two hands, and others who don't wait for these. */
export async function withHands(session, work) {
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
export const rests = async session => {
  const { state, awaitingInput } = await stateOf(session)
  return state === 'idle' && !awaitingInput
}

export const read = (session, limit) =>
  desk.page.evaluate((id, limit) => api.getConversation(id, limit), session.id, limit)
export const turnsOf = session => {
  const turns = linesOf(`${trial}/model/turns.jsonl`)
  const isOwn = ({ said }) => said.includes(`(${session.letter}-`)
  const conversations = new Set(turns.filter(isOwn).map(({ conversation }) => conversation))
  const { openedAt, closedAt = Infinity } = session
  return turns
    .filter(({ conversation, from }) => conversations.has(conversation) && from > openedAt && from < closedAt)
    .sort((a, b) => a.from - b.from)
}

/** While something else than its conversation may be on the screen, its dot has no meaning. */
export async function unclear(session, work) {
  const span = { from: Date.now() }
  session.unclear.push(span)
  try {
    return await work()
  } finally {
    span.to = Date.now() + 2000
  }
}

export async function linkOf(id) {
  const workspaces = await desk.page.evaluate(() => api.getWorkspaces())
  return workspaces.flatMap(({ sessions }) => sessions).find(one => one.id === id)?.cliSessionId
}
