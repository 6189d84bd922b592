// What each agent must be able to do in Orvane, whatever its program. Each step says in plain words what went wrong.
import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { heard, until } from './session.mjs'

const short = text => (text.length > 50 ? `${text.slice(0, 50)}…` : text).replaceAll('\n', '⏎')
const count = (texts, text) => texts.filter(one => one.trim() === text.trim()).length

/** Texts whose signs programs count differently, and ones that they take for something else when they are merely typed. */
const TEXTS = [
  '⚠️ Look at the build before you go on with it',
  'कृपया इस फ़ाइल को देखो और बताओ कि इसमें क्या ग़लत है',
  'আমাকে বলুন এই ফাইলে কী ভুল আছে এবং তা ঠিক করুন',
  '/srv is full, what now?',
  // They look like commands, and like the beginning of others.
  '/users',
  '/un',
  'Delete this word and jump to the next one',
  '# One heading\n\n- and a point\n- and another',
  'It ends in a backslash \\',
  '@nobody: where is it?',
  `${'All in one line. '.repeat(150)}The end.`,
  Array.from({ length: 40 }, (_, n) => `Point ${n + 1}`).join('\n'),
]

/** Whether a text that Orvane took arrived, once and whole; and whether one that it gave back did not. */
export async function checkArrival(walk, session, { text, refusal, where }) {
  // Codex holds the first message until it has started, which may take long.
  const arrived = await until(() => count(heard(walk.program), text), refusal === null ? 40 : 1)
  if (refusal !== null && arrived)
    await walk.wrong(`${where}: "${short(text)}" was given back ("${refusal}"), but arrived.`, session)
  if (refusal === null && !arrived) {
    await walk.wrong(
      `${where}: "${short(text)}" counts as sent, but the model heard "${short(heard(walk.program).at(-1) ?? 'nothing')}" last.`,
      session,
    )
  }
  if (arrived > 1) await walk.wrong(`${where}: "${short(text)}" arrived ${arrived} times.`, session)
  return refusal === null && arrived === 1
}

/** It has come to rest, for the API and for the dots. */
export async function rest(walk, session) {
  const { timedOut } = await session.ask('POST', '/wait', { timeoutMs: 20_000 })
  if (timedOut) await walk.wrong('It still counts as busy after 20 seconds of rest.', session)
}

/** The dot has this colour within a second. */
async function checkDot(walk, session, state, when) {
  let dot
  const isRight = await until(async () => {
    dot = await session.dot()
    return state.includes(dot)
  }, 1.5)
  if (!isRight) await walk.wrong(`${when}, its dot says "${dot}", not "${state[0]}".`, session)
}

/** The message arrives, and the answer is whole. */
async function tellWhileItWrites(walk, session, where, tell) {
  const text = `This comes from ${where} while it writes`
  await checkArrival(walk, session, { text, refusal: await tell(text), where: 'While it writes' })
  await rest(walk, session)
  const isWhole = async () => {
    const turns = (await session.turns()).map(turn => JSON.stringify(turn))
    return turns
      .slice(turns.findLastIndex(turn => turn.includes('long: 6')))
      .join()
      .includes('Line 60 of a long')
  }
  if (!(await until(isWhole, 3)))
    await walk.wrong(`A message from ${where} that came while it wrote cut its answer off.`)
}

/** Ctrl+U, which removes a line in each of their input boxes. */
const CLEAR_BOX = '\x15'

const AT_REST = ['idle', 'done']

/** Presses the keys, and sends a message into what they opened. Once that is closed, messages go again. */
async function tellBehind(walk, session, name, keys, close = '\x1b') {
  await session.press(...keys)
  await session.settled()
  const text = `While ${name.replace(/\W+/g, ' ').trim()} has the keys`
  const refusal = await session.tell(text)
  await checkArrival(walk, session, { text, refusal, where: `With ${name} open` })
  // Whoever presses Escape once too often opens something else.
  for (let escapes = 0; escapes < 5; escapes++) {
    const later = `Behind ${name.replace(/\W+/g, ' ').trim()} ${escapes}`
    const stillOpen = await session.tell(later)
    if (stillOpen === null)
      return checkArrival(walk, session, { text: later, refusal: null, where: `After ${name}` })
    await session.press(close)
    await session.settled()
  }
  await walk.wrong(`After ${name} was closed, messages are still refused.`, session)
}

/** In plan mode, which the keys turn on, it plans; the person reads all of it and says yes on the card. */
export async function approvePlan(walk, keys, yes) {
  const session = await walk.session()
  await session.press(...keys)
  await session.settled()
  await session.showChat()
  await session.write('plan: 30')
  const card = await session.card()
  if (!card?.buttons.some(text => yes.test(text))) {
    return walk.wrong('Its plan can not be approved in the chat: there is no card with a yes.')
  }
  // Lists have their numbers from the page.
  const steps = (await session.chat()).split('Remove what is double').length - 1
  if (steps !== 28) await walk.wrong(`Of 28 equal steps of its plan, the chat shows ${steps}.`)
  await session.choose(yes)
  if (!(await until(async () => !(await session.card(0)))))
    await walk.wrong('An approved plan keeps its card.')
  await rest(walk, session)
}

/** What the command opens can only be used in the terminal, so that comes, with a way back. */
export async function openFromChat(walk, command) {
  const session = await walk.session()
  await session.showChat()
  await session.write(command)
  const text = () => walk.page.evaluate(() => document.body.textContent)
  if (!(await until(async () => (await text()).includes(`Opened for ${command}`))))
    await walk.wrong(`Sent from the chat, ${command} does not bring the terminal.`)
  await session.press('\x1b')
  await session.settled()
}

/** They go on in the background when it has answered, and it counts as busy for as long. */
export async function sendOthers(walk) {
  const session = await walk.session()
  // Its conversation is known from then on.
  await session.tell('Hello')
  await rest(walk, session)
  await session.tell('agents')
  const states = []
  const end = Date.now() + 40_000
  for (
    let restingSince = Date.now();
    Date.now() - restingSince < 5000 && Date.now() < end;
    await sleep(100)
  ) {
    const dot = AT_REST.includes(await session.dot()) ? 'at rest' : 'at work'
    if (dot !== states.at(-1)) states.push(dot)
    if (dot === 'at work') restingSince = Date.now()
  }
  if (states[0] === 'at rest') states.shift()
  if (states.join() !== 'at work,at rest') {
    await walk.wrong(`While its sub-agents work, its dot says: ${states.join(', ') || 'nothing'}.`)
  }
}

/** Each of them hears what it alone is told, and its chat shows that. */
async function checkConversations(walk, sessions, when) {
  const texts = sessions.map((_, n) => `${when}, this is for number ${n + 1}`)
  for (const [n, session] of sessions.entries()) {
    let refusal
    await until(async () => {
      refusal = await session.tell(texts[n])
      return refusal === null
    }, 40)
    if (refusal !== null) await walk.wrong(`${when}, number ${n + 1} takes no message: ${refusal}`, session)
    else await checkArrival(walk, session, { text: texts[n], refusal, where: when })
  }
  for (const [n, session] of sessions.entries()) {
    const own = await until(async () => JSON.stringify(await session.turns()).includes(texts[n]), 15)
    if (!own) await walk.wrong(`${when}, number ${n + 1} isn't linked to its own conversation.`, session)
  }
}

export const STEPS = {
  'starts with a message': async walk => {
    const session = await walk.open({ prompt: 'This is the first message' })
    walk.shared = session
    await checkArrival(walk, session, {
      text: 'This is the first message',
      refusal: session.refusal,
      where: 'At the start',
    })
    if (!(await until(async () => (await session.turns()).length))) {
      await walk.wrong('Its conversation is not found: the API has no turns of it.')
    }
    await session.showChat()
    if (!(await until(async () => (await session.chat()).includes('You said: This is the first message')))) {
      await walk.wrong('The chat does not show its answer.')
    }
  },

  'hears each message as it was written': async walk => {
    const session = await walk.session()
    for (const text of TEXTS) {
      const refusal = await session.tell(text)
      if (refusal !== null) await walk.wrong(`At rest, "${short(text)}" from the API was refused: ${refusal}`)
      else await checkArrival(walk, session, { text, refusal, where: 'From the API' })
      await rest(walk, session)
    }
  },

  'hears the chat': async walk => {
    const session = await walk.session()
    await session.showChat()
    for (const text of TEXTS.map(text => `Once more. ${text}`)) {
      const refusal = await session.write(text)
      if (refusal !== null)
        await walk.wrong(`At rest, "${short(text)}" from the chat was refused: ${refusal}`)
      else await checkArrival(walk, session, { text, refusal, where: 'From the chat' })
      await rest(walk, session)
    }
  },

  'is seen at work': async walk => {
    const session = await walk.session()
    await rest(walk, session)
    await session.tell('silent: 6')
    await checkDot(walk, session, ['working'], 'While it thinks in silence')
    await rest(walk, session)
    const last = async () => JSON.stringify((await session.turns()).at(-1) ?? '')
    if (!(await last()).includes('That took a while.'))
      await walk.wrong('A wait for it ended before its answer.')
    await checkDot(walk, session, AT_REST, 'After its answer')

    await session.tell('long: 6')
    await checkDot(walk, session, ['working'], 'While it writes')
    await session.showChat()
    await tellWhileItWrites(walk, session, 'the chat', text => session.write(text))
    await session.tell('long: 6')
    await checkDot(walk, session, ['working'], 'While it writes again')
    await tellWhileItWrites(walk, session, 'the API', text => session.tell(text))
  },

  'is stopped from the chat': async walk => {
    const session = await walk.session()
    await session.showChat()
    await session.write('long: 20')
    await checkDot(walk, session, ['working'], 'While it writes')
    await session.click(await session.page.waitForSelector('[aria-label="Stop the agent"]'))
    await checkDot(walk, session, AT_REST, 'After it was stopped')
    const screen = await session.screen()
    await sleep(1000)
    if ((await session.screen()) !== screen)
      await walk.wrong('Stopped in the chat, it goes on in the terminal.')
  },

  'asks for permission': async walk => {
    const session = await walk.session()
    await session.press(CLEAR_BOX)
    await session.showChat()
    await session.write('permission: touch made-by-permission')
    const card = await session.card()
    if (!card) return walk.wrong('It asks for permission, and the chat has no card.')
    await checkDot(walk, session, ['waiting'], 'While it asks for permission')
    if (!card.text.includes('touch made-by-permission')) {
      await walk.wrong(`The card for a permission does not say for what: "${short(card.text)}"`)
    }
    const refusal = await session.tell('This is no answer')
    if (refusal === null) await walk.wrong('A message counts as sent while it asks for permission.')
    await session.choose(/^\d?(Yes|Allow)/)
    if (!(await until(() => existsSync(`${process.env.HOME}/shop/made-by-permission`)))) {
      await walk.wrong('Permitted on the card, it does not run the command.')
    }
    await rest(walk, session)
    await checkDot(walk, session, AT_REST, 'After a permission')
  },

  'asks a question': async walk => {
    const session = await walk.session()
    await session.showChat()
    await session.write('choice: 4')
    const card = await session.card()
    if (!card) return walk.wrong('It asks a question, and the chat has no card.')
    if (!card.text.includes('Which colour shall the button have?')) {
      await walk.wrong(`The card shows another question than the one it asks: "${short(card.text)}"`)
    }
    await session.choose(/Blue/)
    if (!(await until(async () => (await session.chat()).includes('Thank you for the answer.')))) {
      await walk.wrong('An answer on the card does not reach it.')
    }
    await rest(walk, session)
  },

  'works at each width': async walk => {
    const session = await walk.session()
    for (const [name, width] of [
      ['narrow', 700],
      ['wide', 1440],
    ]) {
      await walk.resize(width)
      // The terminal takes its new size once it is seen.
      await session.showTerminal()
      await session.settled()
      const text = `In a ${name} window`
      const refusal = await session.tell(text)
      if (refusal !== null) await walk.wrong(`${text}, a message is refused at rest: ${refusal}`)
      await checkArrival(walk, session, { text, refusal, where: text })
      await rest(walk, session)
      await session.showChat()
      await session.write(`permission: touch made-${name}`)
      if (!(await session.card())) await walk.wrong(`${text}, its question has no card.`)
      await session.choose(/^\d?(Yes|Allow)/)
      await rest(walk, session)
    }
    await walk.resize(1200)
  },

  'keeps messages out of what has the keys': async walk => {
    const session = await walk.session()
    for (const [name, keys] of Object.entries(walk.panels)) await tellBehind(walk, session, name, keys)
    await tellBehind(walk, session, 'a half-written text', ['half a thought'], CLEAR_BOX)
  },

  'begins a new conversation': async walk => {
    const session = await walk.session()
    await session.showChat()
    for (const key of walk.newConversation) {
      await session.press(key)
      await session.settled()
    }
    /** Where it can't follow the program, it must say so. */
    const showsOld = chat => chat.includes('Once more.') && !chat.includes('has begun another conversation')
    const isEmpty = await until(async () => !showsOld(await session.chat()), 5)
    if (!isEmpty) await walk.wrong('5 seconds after /new, the chat still shows the old conversation.')
    const refusal = await session.tell('A new beginning')
    await checkArrival(walk, session, { text: 'A new beginning', refusal, where: 'In a new conversation' })
    const isShown = await until(async () => {
      const chat = await session.chat()
      return (
        chat.includes('has begun another') || (chat.includes('You said: A new beginning') && !showsOld(chat))
      )
    }, 5)
    if (!isShown)
      await walk.wrong('5 seconds after a new conversation began, the chat still shows the old one.')
  },

  'has a conversation of its own beside others': async walk => {
    const prompt = 'The same task for both'
    const sessions = [await walk.open({ prompt }), await walk.open({ prompt })]
    await checkConversations(walk, sessions, 'Two with the same task')
    await walk.restart()
    for (const session of sessions) {
      session.page = walk.page
      await session.ask('POST', '/focus')
      await session.settled()
    }
    await checkConversations(walk, sessions, 'After a restart of Orvane')
    const [first, session] = sessions
    await first.ask('DELETE')
    await sleep(2000)
    const text = 'Is anybody left?'
    const refusal = await session.tell(text)
    if (refusal !== null)
      await walk.wrong(`Once the one beside it was closed, it takes no message: ${refusal}`, session)
    else await checkArrival(walk, session, { text, refusal, where: 'Once the one beside it was closed' })
    await session.ask('DELETE')
  },
}
