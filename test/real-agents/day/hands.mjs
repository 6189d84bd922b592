// What people do in a session's terminal and chat while others write to it.
import { setTimeout as sleep } from 'node:timers/promises'
import { until } from '../session.mjs'
import {
  begun,
  desk,
  fault,
  linkOf,
  log,
  messages,
  oneOf,
  read,
  rests,
  turnsOf,
  unclear,
  walk,
  withHands,
} from './desk.mjs'
import { QUESTIONS, send, tell, WAYS, write } from './telling.mjs'

const { day, newConversation, panels } = walk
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

const HANDS = [typeByHand, hesitate, lookIntoPanel, lookIntoPanel, makeAsk, makeAsk, sendFile, resize, stop]
if (day.commands) HANDS.push(command)
if (day.changes) HANDS.push(changeConversation)

export async function workByHand(session) {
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
