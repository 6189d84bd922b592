/**
 * Calls that the browser's own process works off, which also brings all keys: in a loop, they would hold up every terminal, and go on
 * for long after the page was closed.
 */
const REST_MS = 100
const MAX_WAITING = 2000

const { apply } = Reflect
const setTimer = window.setTimeout.bind(window)

/** Lets one call through at a time. The others wait for their turn. */
class Turns {
  isResting = false
  private waiting: (() => void)[] = []

  constructor(private readonly flooded: () => void) {}

  take(call: () => void): void {
    if (this.isResting) {
      if (this.waiting.push(call) === MAX_WAITING) this.flooded()
      return
    }
    this.isResting = true
    setTimer(() => {
      this.isResting = false
      const next = this.waiting.shift()
      if (next) this.take(next)
    }, REST_MS)
    call()
  }

  dropWaiting(): void {
    this.waiting = []
  }
}

/** `flooded` hears of a page that has far more calls waiting than any would need. */
export function spaceCostlyCalls(flooded: () => void): void {
  const answerInTurn = <Name extends string>(
    place: { [name in Name]: (...args: never[]) => Promise<unknown> },
    name: Name,
  ) => {
    const call = place[name]
    const turns = new Turns(flooded)
    place[name] = function (this: unknown, ...args: never[]) {
      return new Promise(resolve => turns.take(() => resolve(apply(call, this, args))))
    }
  }
  // Others don't have them.
  if (isSecureContext) {
    answerInTurn(Clipboard.prototype, 'write')
    answerInTurn(Clipboard.prototype, 'writeText')
    answerInTurn(Permissions.prototype, 'query')
  }

  const speech = new Turns(flooded)
  const { speak, cancel } = SpeechSynthesis.prototype
  SpeechSynthesis.prototype.speak = function (this: SpeechSynthesis, words) {
    speech.take(() => apply(speak, this, [words]))
  }
  SpeechSynthesis.prototype.cancel = function (this: SpeechSynthesis) {
    speech.dropWaiting()
    apply(cancel, this, [])
  }

  // Whoever calls this one wants the answer at once.
  const copies = new Turns(flooded)
  const { execCommand } = Document.prototype
  Document.prototype.execCommand = function (this: Document, command, ...rest) {
    let isDone = false
    const run = () => {
      isDone = apply(execCommand, this, [command, ...rest])
    }
    if (!/^(?:copy|cut)$/i.test(command)) run()
    else if (!copies.isResting) copies.take(run)
    return isDone
  }
}
