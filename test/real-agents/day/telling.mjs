// What sessions are told, and from where.
import { setTimeout as sleep } from 'node:timers/promises'
import { askApi } from '../orvane.mjs'
import { until } from '../session.mjs'
import { desk, log, messages, oneOf, walk } from './desk.mjs'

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
const WORK = ['long: 6', 'silent: 5', 'several', 'read: README.md', 'think', 'markdown', ...walk.day.work]
/** With all that their cards must say. */
export const QUESTIONS = { 'permission: touch made-by-day': ['touch made-by-day'], ...walk.day.questions }

/** Whoever sees so many messages wait sends no more. */
const MANY = 5
/** Parts arrive within something else, such as a file. */
export function write(session, way, text, isPart = false) {
  const mark = `${session.letter}-${messages.length + 1}`
  const whole = `${text}${isPart ? ' ' : '\n'}(${mark})`
  const message = { mark, way, text: whole, isPart, columns: session.columns, at: Date.now() }
  messages.push(message)
  return message
}

/** What is on its way while Orvane ends may have arrived or not. */
export async function tell(session, way, text, send) {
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

export const WAYS = {
  api: session => async text => {
    const { ok, answer } = await askApi('POST', `/v1/sessions/${session.id}/input`, JSON.stringify({ text }))
    if (!ok) return answer.error.message
    return answer.submitted === false ? sendWhatStands(session) : null
  },
  chat: session => async text =>
    answerOf(await desk.page.evaluate((id, text) => api.sendChatMessage(id, text), session.id, text)),
  phone: session => async text => answerOf(await desk.phone.ask(session.id, 'send', { text })),
}

export const send = (session, text) =>
  desk.page.evaluate((id, text) => api.sendChatMessage(id, text), session.id, text)

export async function beTold(session) {
  while (!session.isOver) {
    // Now and then, it is left alone.
    await sleep(Math.random() < 0.1 ? 20_000 : 500 + Math.random() * 5000)
    if (!desk.isUp || session.waiting > MANY) continue
    const text = oneOf([...PLAIN, ...WORK, ...WORK])
    const way = oneOf(Object.keys(WAYS))
    await tell(session, way, text, WAYS[way](session))
  }
}
