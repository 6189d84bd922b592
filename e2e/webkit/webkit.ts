import { type ChildProcess, spawn } from 'node:child_process'
import { freePort } from '../application'
import type { Phone } from '../phone-way'

const DRIVER = 'WebKitWebDriver'
/** Far above what anything takes, as for the other tests. */
const PATIENCE_MS = 30_000
const STEP_MS = 50
const KEYS: Readonly<Record<string, string>> = { Enter: '\uE007', Escape: '\uE00C' }

type Point = readonly [x: number, y: number]

/** The engine of every iPhone's browser, used by touch. Its driver speaks the protocol that all browsers have. */
export class WebKitPhone implements Phone {
  private constructor(
    private readonly driver: ChildProcess,
    private readonly session: string,
  ) {}

  static async start(): Promise<WebKitPhone> {
    const port = await freePort()
    const driver = spawn(DRIVER, [`--port=${port}`], { stdio: 'ignore' })
    const failed = new Promise<never>((_, reject) => driver.once('error', reject))
    const address = `http://127.0.0.1:${port}/session`
    const open = () => ask<{ sessionId: string }>('POST', address, { capabilities: {} })
    const { sessionId } = await Promise.race([eventually(() => open().catch(isNotThere)), failed]).catch(
      error => {
        driver.kill()
        throw error
      },
    )
    const phone = new WebKitPhone(driver, `${address}/${sessionId}`)
    await phone.do('window/rect', { width: 390, height: 844 })
    return phone
  }

  async end(): Promise<void> {
    await ask('DELETE', this.session).finally(() => this.driver.kill())
  }

  open = (url: string) => this.do('url', { url })
  back = () => this.do('back')

  /** Runs a function in the page, which knows nothing but what it is given. */
  evaluate<Args extends unknown[], Answer>(
    run: (...args: Args) => Answer,
    ...args: Args
  ): Promise<Awaited<Answer>> {
    return this.do('execute/sync', { script: `return (${run})(...arguments)`, args })
  }

  /** Waits until the function answers something, and answers that. */
  until<Args extends unknown[], Answer>(
    run: (...args: Args) => Answer,
    ...args: Args
  ): Promise<NonNullable<Awaited<Answer>>> {
    return eventually(() => this.evaluate(run, ...args), `${run} with ${JSON.stringify(args)}`)
  }

  async tap(name: string): Promise<void> {
    await this.touch([await this.restingPlace(placeOfNamed, name)])
  }

  async tapWords(text: string, inside = 'body'): Promise<void> {
    await this.touch([await this.restingPlace(placeOfWords, text, inside)])
  }

  async type(field: string, text: string): Promise<void> {
    await this.tap(field)
    await this.press(...text)
  }

  async press(...keys: string[]): Promise<void> {
    const actions = keys
      .map(key => KEYS[key] ?? key)
      .flatMap(value => ['keyDown', 'keyUp'].map(type => ({ type, value })))
    await this.do('actions', { actions: [{ type: 'key', id: 'keyboard', actions }] })
  }

  async shows(text: string): Promise<void> {
    await this.until(text => document.body.textContent.includes(text), text)
  }

  async hides(text: string): Promise<void> {
    await this.until(text => !document.body.textContent.includes(text), text)
  }

  async has(selector: string, isThere = true): Promise<void> {
    await this.until(
      (selector, isThere) => Boolean(document.querySelector(selector)) === isThere,
      selector,
      isThere,
    )
  }

  swipe = (from: Point, to: Point) => this.touch([from, to])

  /** Nobody presses what still moves. */
  private restingPlace<Args extends unknown[]>(
    find: (...args: Args) => Point | null,
    ...args: Args
  ): Promise<Point> {
    let before: Point | null = null
    const look = async () => {
      const place = await this.evaluate(find, ...args)
      const isResting = String(place) === String(before)
      before = place
      return isResting ? place : null
    }
    return eventually(look, JSON.stringify(args))
  }

  /** Puts a finger down at the first point, and lifts it at the last. */
  private async touch([first, ...others]: readonly Point[]): Promise<void> {
    const moveTo = ([x, y]: Point, duration: number) => ({
      type: 'pointerMove',
      x: Math.round(x),
      y: Math.round(y),
      duration,
    })
    const down = { type: 'pointerDown', button: 0 }
    const actions = [
      moveTo(first!, 0),
      down,
      ...others.map(to => moveTo(to, 200)),
      { ...down, type: 'pointerUp' },
    ]
    await this.do('actions', {
      actions: [{ type: 'pointer', id: 'finger', parameters: { pointerType: 'touch' }, actions }],
    })
  }

  /** As a finger does that moves so far down. The engine takes touches of the driver's for no scrolling. */
  async scrollUp([x, y]: Point, by: number): Promise<void> {
    const scroll = { type: 'scroll', x, y, deltaX: 0, deltaY: -by, duration: 100 }
    await this.do('actions', { actions: [{ type: 'wheel', id: 'wheel', actions: [scroll] }] })
    // Otherwise the next one of the same length counts as done already.
    await ask('DELETE', `${this.session}/actions`)
  }

  // biome-ignore lint/suspicious/noExplicitAny: each command has an answer of its own.
  private do(command: string, body: object = {}): Promise<any> {
    return ask('POST', `${this.session}/${command}`, body)
  }
}

async function ask<Answer>(method: string, address: string, body?: object): Promise<Answer> {
  const response = await fetch(address, { method, body: body && JSON.stringify(body) })
  const { value } = (await response.json()) as { value: Answer }
  if (!response.ok) throw new Error(`${address}: ${JSON.stringify(value)}`)
  return value
}

/** The driver doesn't listen yet. */
function isNotThere(error: unknown): null {
  if (error instanceof TypeError) return null
  throw error
}

async function eventually<Found>(
  look: () => Promise<Found>,
  what = 'the browser',
): Promise<NonNullable<Found>> {
  const end = Date.now() + PATIENCE_MS
  for (;;) {
    const found = await look()
    if (found) return found
    if (Date.now() > end) throw new Error(`Waited in vain for ${what}`)
    await new Promise(resolve => setTimeout(resolve, STEP_MS))
  }
}

// These two run in the page.

/** Where to touch what has this name for a screen reader. */
function placeOfNamed(name: string): Point | null {
  const labelsOf = (element: Element) => [...((element as HTMLInputElement).labels ?? []), element]
  const isNamed = (element: Element) =>
    [element.ariaLabel, element.getAttribute('title')].includes(name) ||
    labelsOf(element).some(({ textContent }) => textContent.trim() === name)
  const found = [...document.querySelectorAll('button, a, input, textarea, [role]')].find(
    element => isNamed(element) && !element.closest('[inert]') && element.getClientRects().length > 0,
  )
  found?.scrollIntoView({ block: 'nearest' })
  const box = found?.getBoundingClientRect()
  return box ? [box.x + box.width / 2, box.y + box.height / 2] : null
}

/** Where to touch the first words like these. */
function placeOfWords(text: string, inside: string): Point | null {
  const found = [...document.querySelectorAll(`${inside} *`)].find(
    element =>
      element.textContent.includes(text) &&
      ![...element.children].some(({ textContent }) => textContent.includes(text)) &&
      !element.closest('[inert]') &&
      element.getClientRects().length > 0,
  )
  found?.scrollIntoView({ block: 'nearest' })
  const box = found?.getBoundingClientRect()
  return box ? [box.x + box.width / 2, box.y + box.height / 2] : null
}
