// Answers what the agents ask, and looks after messages that could not go.
import { setTimeout as sleep } from 'node:timers/promises'
import { desk, log, messages, oneOf, read, withHands } from './desk.mjs'
import { tell, WAYS, write } from './telling.mjs'

/** Choices after which it would ask no more, or end, or hear no answer. */
const LASTING = /always|don't ask again|auto mode|exit|during this session|^cancel/i

/** Answers what is asked, now on its card, now on the phone, now in the terminal, and sends again what couldn't go. */
export async function lookAtChat(session) {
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
