// Stands in for an agent's program in tests: it draws the agent's screen, takes keys as the agent does and writes
// the agent's own files. What it does with a message is up to a small script:
//
//   ORVANE_AGENT_SCRIPT  a module whose default export is called with the `StandIn`; without one it answers
//                        every message by repeating it
//   ORVANE_AGENT_ESCAPE_MS  how long it waits after Escape for more of a key; 500 by default
//   ORVANE_AGENT_LOG     a folder that gets a file "<agent>-<pid>.jsonl" with every piece of input and its time

import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { leave, redraw } from './screens/draw.mjs'

/**
 * What the stand-in writes to disk, as its agent does. What an agent doesn't have is missing. Pictures are PNG files
 * in Base64.
 * @typedef {object} AgentFiles
 * @property {() => string} conversationId
 * @property {() => void} start
 * @property {(text: string, picture?: string) => void} message
 * @property {(text: string) => void} answer
 * @property {(error: string) => void} [fail] the API refused, which ends the turn
 * @property {(text: string) => () => void} beginAnswer writes a part of an answer, and the rest when that is called
 * @property {(command: string, output: string, picture?: string) => void} run
 * @property {(path: string, before: string, after: string) => void} edit
 * @property {(title: string, report: string) => void} [delegate] has a subagent do something
 * @property {() => void} goBack to before the last prompt; the next one takes its place
 * @property {(summary: string) => void} [compact]
 * @property {() => void} [clear] begins a new conversation
 * @property {() => string} [title] what the terminal's title says now
 * @property {(state: 'busy' | 'waiting' | 'idle') => void} [tellState]
 * @property {() => void} end
 */

/**
 * What the agent tells the programs that people named for that. An agent tells only what it has a member for.
 * @typedef {object} AgentHooks
 * @property {() => Promise<unknown>} [start]
 * @property {(text: string) => Promise<unknown>} [prompt]
 * @property {(command: string) => Promise<unknown>} [permission]
 * @property {(answer: string) => Promise<unknown>} [finish] not for a turn that was stopped or that failed
 * @property {() => Promise<unknown>} [end]
 * @property {() => Promise<string>} [statusLine] what stands below the input box
 */

/**
 * @typedef {typeof import('./screens/claude.mjs') | typeof import('./screens/codex.mjs')
 *   | typeof import('./screens/agy.mjs') | typeof import('./screens/opencode.mjs')} Screens
 */

// Whoever only asks for it must not wait for a conversation.
if (process.argv[2] === '--version') {
  console.log('1.0.0 (stand-in)')
  process.exit()
}

const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'
/** Agents show a longer paste as a few words. */
const PASTE_SHOWN = { lines: 3, characters: 800 }
/** A key that follows Escape sooner is taken together with it. */
const ESCAPE_MS = Number(process.env.ORVANE_AGENT_ESCAPE_MS ?? 500)
/** Codex takes an Enter that follows a text sooner for a part of it. */
const SAME_PASTE_MS = 120
/** A whole paste, an escape sequence, or one character. */
const KEYS = /\x1b\[200~.*?\x1b\[201~|\x1b(?:\r|\[[0-9;?]*[ -/]*[@-~]|O.)|./gsu

export class StandIn {
  /** @type {string[]} */
  #messages = []
  /** @type {((text: string) => void) | null} */
  #onMessage = null
  /** Takes the keys in place of the input box. @type {((key: string) => void) | null} */
  #onKey = null
  #draft = ''
  /** What stands in the draft for long pastes. @type {Map<string, string>} */
  #pastes = new Map()
  /** The cursor stands before the draft. */
  #isAtStart = false
  #lostEnters = 0
  /** @type {(() => void) | null} */
  #onLostEnter = null
  #escapedAt = 0
  notes = ''
  /** @type {(() => void) | null} */
  #onDraft = null
  #drawn = ''
  /** Draws what is shown now. @type {(width: number) => string} */
  #view = width => this.draw.idle(width, { draft: this.#draft })
  #decoder = new StringDecoder('utf8')
  #unread = ''
  #hasEnded = false
  #hangs = false
  /** The answer that ends this turn. @type {string | null} */
  #answer = null
  #statusLine = ''

  /**
   * @param {string} name
   * @param {Screens} draw
   * @param {AgentFiles} files
   * @param {AgentHooks} hooks
   */
  constructor(name, draw, files, hooks) {
    this.name = name
    this.draw = draw
    this.files = files
    this.hooks = hooks
  }

  /** The next message that the person sends. @returns {Promise<string>} */
  async message() {
    // The spinner turns until the hooks have ended.
    if (this.#answer !== null) await this.hooks.finish?.(this.#answer)
    this.#answer = null
    this.#statusLine = (await this.hooks.statusLine?.()) ?? ''
    this.#tell('idle')
    this.show(width => this.draw.idle(width, { draft: this.#draft, statusLine: this.#statusLine }))
    const text = this.#messages.shift() ?? (await new Promise(resolve => (this.#onMessage = resolve)))
    this.#print(this.draw.sent(this.#width, text))
    await this.hooks.prompt?.(text)
    this.files.message(text)
    this.showTitle()
    return text
  }

  /** Resolves when something stands in the input box. @returns {Promise<void>} */
  draft() {
    this.refresh()
    return this.#draft ? Promise.resolve() : new Promise(resolve => (this.#onDraft = resolve))
  }

  /** Puts a message into the input box again, as Claude Code does when it was stopped early. @param {string} text */
  putBack(text) {
    this.#draft = this.#fold(text)
    this.refresh()
  }

  /** The next Enters do nothing, as happens to agents that are busy. @param {number} count */
  loseEnters(count) {
    this.#lostEnters = count
  }

  /** Resolves when the next Enter does nothing. @returns {Promise<void>} */
  lostEnter() {
    return new Promise(resolve => (this.#onLostEnter = resolve))
  }

  /**
   * Is busy for so many milliseconds, or until something has happened. Answers false when the person stopped it with Esc.
   * @param {number | Promise<unknown>} time
   * @param {object} [state] what else the agent's busy screen takes
   * @returns {Promise<boolean>}
   */
  async work(time, state) {
    const begun = Date.now()
    let escapes = 0
    this.#tell('busy')
    this.show(width =>
      this.draw.busy(width, {
        ...state,
        draft: this.#draft,
        seconds: Math.floor((Date.now() - begun) / 1000),
        escPressed: escapes > 0,
      }),
    )
    const ticking = setInterval(() => this.refresh(), 1000)
    const finished = await new Promise(resolve => {
      Promise.resolve(typeof time === 'number' ? sleep(time) : time).then(() => resolve(true))
      this.#onKey = key => {
        const isCodexWriting = this.name === 'codex' && state?.writes
        if (isCodexWriting && key === '\r' && this.#draft) resolve(false)
        if (key !== '\x1b') return this.#edit(isCodexWriting && key === '\t' ? '\r' : key)
        const needed = 'ESCAPES_TO_STOP' in this.draw ? this.draw.ESCAPES_TO_STOP : 1
        if (++escapes >= needed) resolve(false)
        this.refresh()
      }
    })
    clearInterval(ticking)
    this.#onKey = null
    return finished
  }

  /** @param {string} text */
  answer(text) {
    this.#print(this.draw.answer(this.#width, text))
    this.files.answer(text)
    this.#answer = text
  }

  /** Ends the turn without an answer. @param {string} error */
  fail(error) {
    this.#print(this.draw.answer(this.#width, error))
    this.files.fail?.(error)
  }

  /**
   * Shows a menu in place of the input box. Answers the chosen position, null after Esc. What was written to it stands in
   * `notes` then.
   * @param {'question' | 'permission' | 'trust'} kind
   * @param {any} state as the agent's screen takes it
   * @returns {Promise<number | null>}
   */
  async choose(kind, state) {
    const options = state.options ?? this.draw[kind === 'trust' ? 'TRUST_OPTIONS' : 'PERMISSION_OPTIONS']
    // Codex adds one for whom none fits.
    const count = options.length + (this.name === 'codex' && kind === 'question' ? 1 : 0)
    let selected = 0
    /** @type {string | undefined} */
    let notes
    let notedAt = 0
    this.show(width => this.draw[kind](width, { ...state, selected, notes }))
    // The first questions come before that.
    if (kind !== 'trust') this.#tell('waiting')
    if (kind === 'permission') void this.hooks.permission?.(state.command)
    const chosen = await new Promise(resolve => {
      this.#onKey = key => {
        if (notes !== undefined && key >= ' ') {
          notes += key
          notedAt = Date.now()
        } else if (key === '\t' && this.name === 'codex') notes = ''
        else if (key === '\r' && Date.now() - notedAt < SAME_PASTE_MS) return
        else if (/^\x1b[[O]A$/.test(key)) selected = Math.max(0, selected - 1)
        else if (/^\x1b[[O]B$/.test(key)) selected = Math.min(count - 1, selected + 1)
        else if (key === '\r') resolve(selected)
        else if (key === '\x1b') resolve(null)
        else if (Number(key) >= 1 && Number(key) <= count) resolve(Number(key) - 1)
        this.refresh()
      }
    })
    this.#onKey = null
    if (kind !== 'trust') this.#tell('busy')
    this.notes = notes ?? ''
    return chosen
  }

  /**
   * Shows a screen until the next one.
   * @param {(width: number) => string} view
   */
  show(view) {
    if (this.#hangs) return
    this.#view = view
    this.refresh()
  }

  /** Stands still from now on. */
  hang() {
    this.show(() => 'Reconnecting to server…')
    this.#hangs = true
  }

  /** @param {'busy' | 'waiting' | 'idle'} state */
  #tell(state) {
    this.files.tellState?.(state)
    this.showTitle()
  }

  showTitle() {
    if (this.files.title) process.stdout.write(`\x1b]0;${this.files.title()}\x07`)
  }

  /** @param {number} [status] */
  async exit(status = 0) {
    if (this.#hasEnded) return
    this.#hasEnded = true
    await this.hooks.end?.()
    this.files.end()
    if (process.stdin.isTTY) process.stdin.setRawMode(false)
    process.stdout.write(`\x1b[?2004l${leave(this.#drawn)}`, () => process.exit(status))
  }

  /** @param {Buffer} chunk */
  take(chunk) {
    if (this.#hangs) return
    // All that comes of it is drawn at once, as agents do.
    process.stdout.cork()
    setImmediate(() => process.stdout.uncork())
    const text = this.#unread + this.#decoder.write(chunk)
    // A paste arrives in pieces when it is long.
    const open = text.lastIndexOf(PASTE_START)
    const isWhole = open < 0 || text.includes(PASTE_END, open)
    this.#unread = isWhole ? '' : text.slice(open)
    for (const [key] of (isWhole ? text : text.slice(0, open)).matchAll(KEYS)) {
      const isWithEscape = Date.now() - this.#escapedAt < ESCAPE_MS
      this.#escapedAt = key === '\x1b' ? Date.now() : 0
      if (isWithEscape && key !== '\x1b') continue
      if (key === '\x03' && this.#draft === '') this.exit()
      else if (this.#onKey) this.#onKey(key)
      else this.#edit(key)
    }
  }

  get #width() {
    return process.stdout.columns || 80
  }

  /** @param {string} key */
  #edit(key) {
    if (key === '\r' && this.#lostEnters > 0) {
      this.#lostEnters--
      this.#onLostEnter?.()
    } else if (key === '\r') this.#send()
    else if (key === '\x1b\r') this.#draft += '\n'
    else if (key === '\x7f') this.#draft = this.#draft.replace(/.$/su, '')
    else if (key === '\x03') this.#draft = ''
    else if (key === '\x15') this.#draft = this.#draft.replace(/[^\n]*$/, '')
    else if (key.startsWith(PASTE_START)) {
      this.#draft += this.#fold(key.slice(PASTE_START.length, -PASTE_END.length).replaceAll('\r', '\n'))
    } else if (key >= ' ') this.#draft = this.#isAtStart ? key + this.#draft : this.#draft + key
    this.#isAtStart = key === '\x01'
    if (this.#draft) this.#onDraft?.()
    this.refresh()
  }

  /** @param {string} pasted */
  #fold(pasted) {
    const lines = pasted.split('\n').length
    const most = { ...PASTE_SHOWN, ...('PASTE_SHOWN' in this.draw && this.draw.PASTE_SHOWN) }
    if (lines <= most.lines && pasted.length <= most.characters) return pasted
    const shown = this.draw.folded(pasted, this.#pastes.size + 1)
    this.#pastes.set(shown, pasted)
    return shown
  }

  #send() {
    const text = [...this.#pastes].reduce(
      (draft, [shown, pasted]) => draft.replace(shown, () => pasted),
      this.#draft,
    )
    const misread = 'misread' in this.draw && this.draw.misread(text)
    this.#draft = misread ? misread.draft : ''
    if (misread && 'notice' in misread) this.#print(this.draw.answer(this.#width, misread.notice))
    if (misread || text.trim() === '') return
    if (text === '/exit' || text === '/quit') return this.exit()
    if (['/clear', '/new'].includes(text) && this.files.clear) return this.files.clear()
    const onMessage = this.#onMessage
    this.#onMessage = null
    if (onMessage) onMessage(text)
    else this.#messages.push(text)
  }

  /** Draws the screen again. */
  refresh() {
    if (this.#hasEnded) return
    const next = this.#view(this.#width)
    process.stdout.write(redraw(this.#drawn, next))
    this.#drawn = next
  }

  /** Adds rows to the conversation, above what is shown. @param {string} rows */
  #print(rows) {
    if (this.#hangs) return
    process.stdout.write(`${redraw(this.#drawn, rows)}\r\n\r\n`)
    this.#drawn = ''
    this.refresh()
  }
}

/** @param {StandIn} agent */
async function repeatEverything(agent) {
  for (;;) {
    const text = await agent.message()
    if (await agent.work(200)) agent.answer(`You said: ${text}`)
  }
}

/**
 * @param {string} name
 * @param {Screens} draw
 * @param {AgentFiles} files
 * @param {AgentHooks} [hooks]
 * @param {Promise<void>} [lost] resolves when it has lost what it can't work without
 */
export async function runStandIn(name, draw, files, hooks = {}, lost) {
  // The interpreter's name would stand before it in the process table.
  process.title = [name, ...process.argv.slice(2)].join(' ')
  const { ORVANE_AGENT_SCRIPT: script, ORVANE_AGENT_LOG: log } = process.env
  const agent = new StandIn(name, draw, files, hooks)
  lost?.then(() => agent.hang())
  const logFile = log && join(log, `${name}-${process.pid}.jsonl`)
  if (log) mkdirSync(log, { recursive: true })

  if (process.stdin.isTTY) process.stdin.setRawMode(true)
  process.stdout.write('\x1b[?2004h')
  process.stdin.on('data', chunk => {
    if (logFile) {
      appendFileSync(logFile, `${JSON.stringify({ at: Date.now(), bytes: chunk.toString('latin1') })}\n`)
    }
    agent.take(chunk)
  })
  process.stdout.on('resize', () => agent.refresh())
  for (const signal of ['SIGHUP', 'SIGTERM']) {
    process.on(signal, () => {
      // The terminal may be gone or another's: whoever touches it then is stopped.
      files.end()
      process.exit(1)
    })
  }

  files.start()
  agent.showTitle()
  await hooks.start?.()
  const play = script ? (await import(pathToFileURL(script).href)).default : repeatEverything
  await play(agent)
  await agent.exit()
}
