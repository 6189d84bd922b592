// One agent's session in the trial: what a person does in its chat and its terminal, what another agent asks of it, and what
// its model hears.
import { existsSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { askApi } from './orvane.mjs'

/** The first answer that is something, or the last one when the time is over. */
export async function until(look, seconds = 10) {
  const end = Date.now() + seconds * 1000
  for (;;) {
    const seen = await look()
    if (seen || Date.now() > end) return seen
    await sleep(100)
  }
}

const CARD = `section[aria-label="The agent's question"]`

export class Session {
  constructor(page, program, id) {
    Object.assign(this, { page, program, id })
  }

  /** Through the API, as an agent opens one for another. */
  static async open(page, program, command, more) {
    const body = JSON.stringify({ path: `${process.env.HOME}/shop`, command, focus: true, ...more })
    const { ok, answer } = await askApi('POST', '/v1/sessions', body)
    if (!ok) throw new Error(answer.error.message)
    const session = new Session(page, program, answer.session.id)
    /** Why the prompt that it was to begin with didn't go, or null. */
    session.refusal = more?.prompt && !answer.promptSent ? answer.note : null
    return session
  }

  async ask(method, path = '', body) {
    const { ok, answer } = await askApi(
      method,
      `/v1/sessions/${this.id}${path}`,
      body && JSON.stringify(body),
    )
    if (!ok) throw Object.assign(new Error(answer.error.message), { code: answer.error.code })
    return answer
  }

  /** As another agent. Answers why it was refused, or null. */
  async tell(text) {
    try {
      const { submitted } = await this.ask('POST', '/input', { text })
      return submitted === false ? 'not submitted' : null
    } catch (refusal) {
      return refusal.message
    }
  }

  /** Keys in the terminal, as a person presses them there. */
  async press(...keys) {
    for (const [index, key] of keys.entries()) {
      const before = keys[index + 1] === '\r' && (await this.screen())
      await this.page.evaluate((id, key) => api.writeTerminal(id, key), this.id, key)
      // Claude Code 2.0.77 takes an Enter that it reads together with a text for a line break.
      if (before !== false) await until(async () => (await this.screen()) !== before, 2)
      await sleep(150)
    }
  }

  async screen() {
    return (await this.ask('GET', '/output')).lines.join('\n')
  }

  /** What the program draws after a key is there. */
  async settled() {
    let before
    await until(async () => {
      await sleep(400)
      const screen = await this.screen()
      const isStill = screen === before
      before = screen
      return isStill
    }, 4)
  }

  /** Of its conversation, as other agents read them; none before it has one. */
  async turns() {
    const answer = await this.ask('GET', '/turns').catch(() => null)
    return answer?.turns ?? []
  }

  /** "working", "waiting", "error", "done" or "idle", as the sidebar has it. */
  async dot() {
    const { changes } = await this.page.evaluate(() => api.getSessionScreenStatuses())
    return changes.find(({ sessionId }) => sessionId === this.id)?.state ?? 'idle'
  }

  async showChat() {
    await this.show('Chat')
    await this.page.waitForSelector('[data-testid="chat-composer"]', { timeout: 10_000 })
  }

  showTerminal() {
    return this.show('Terminal')
  }

  async show(view) {
    await this.ask('POST', '/focus')
    const choice = `[aria-label="Session view"] [aria-label="${view}"]`
    await this.click(await this.page.waitForSelector(choice, { timeout: 15_000 }))
  }

  /** Where something else stood a moment ago, the window takes no press. So this presses until one is taken. */
  click(element) {
    return until(async () => {
      const press = await element.evaluateHandle(one => {
        const press = { isTaken: false }
        const note = () => {
          press.isTaken = true
        }
        one.addEventListener('click', note, { once: true })
        return press
      })
      await element.click()
      const isTaken = await press.evaluate(({ isTaken }) => isTaken)
      // The next one would pass for the second half of a double click.
      if (!isTaken) await sleep(500)
      return isTaken
    }, 8)
  }

  chat() {
    return this.page.evaluate(() => document.querySelector('.chat-view')?.textContent ?? '')
  }

  /** Sends it from the chat. Answers why it stayed in the message box, or null. */
  async write(text) {
    await this.page.focus('[data-testid="chat-composer"]')
    await this.page.keyboard.sendCharacter(text)
    // Enter would choose from the list of commands or files.
    await this.click(await this.page.$('[aria-label="Send"]'))
    const rest = () => this.page.$eval('[data-testid="chat-composer"]', box => box.value)
    if (await until(async () => (await rest()) === '', 15)) return null
    return this.page.evaluate(
      () => document.querySelector('.chat-view [role="alert"]')?.textContent ?? 'No word why',
    )
  }

  /** The card in the chat, once there is one. */
  card(seconds = 8) {
    return until(
      () =>
        this.page.evaluate(selector => {
          const card = document.querySelector(selector)
          if (!card) return null
          return {
            text: card.textContent,
            buttons: [...card.querySelectorAll('button')].map(({ textContent }) => textContent),
          }
        }, CARD),
      seconds,
    )
  }

  /** On the card, or where that can only be answered in the terminal, the choice that is marked there. */
  async choose(label) {
    const index = (await this.card()).buttons.findIndex(text => label.test(text))
    if (index < 0) return this.press('\r')
    const buttons = await this.page.$$(`${CARD} button`)
    await this.click(buttons[index])
  }
}

const lines = () => {
  const log = `${process.env.HOME}/../model/said.jsonl`
  return existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : []
}
const before = lines().length

/** What people said to the program's model since this walk began, once for each turn that began with it. */
export const heard = program =>
  lines()
    .slice(before)
    .map(line => JSON.parse(line))
    .filter(one => one.program === program && one.steps === 0)
    .map(({ said }) => said)
