import { EventEmitter } from 'node:events'
import type { Browser } from './browser'

/** After so many failures in a row, nothing is started any more until somebody needs a window. */
export const MOST_FAILURES = 3
/** What ends after this time is no failure in a row any more. */
export const SOUND_AFTER_MS = 60_000
const PAUSE_AFTER_FAILED_START_MS = 1000

interface BrowserKeeperEvents {
  /** The browser ended though nobody asked it to. */
  lost: []
  /** There is another one. */
  back: [browser: Browser]
  'given-up': []
  /** The person has quit it. */
  quit: []
}

/** Keeps a browser running: where one ends by itself, the next takes its place. */
export class BrowserKeeper extends EventEmitter<BrowserKeeperEvents> {
  hasGivenUp = false
  private running: Promise<Browser> | null = null
  private startedAt = 0
  private failures = 0
  private isClosing = false
  private isEndMeant = false

  constructor(
    private readonly start: () => Promise<Browser>,
    /** On macOS it has an icon in the dock and a menu of its own, and the person can quit it there. */
    private readonly canBeQuit = false,
  ) {
    super()
  }

  /** The running browser; starts one when there is none. */
  get(): Promise<Browser> {
    if (this.isClosing) return Promise.reject(new Error('The browser has ended'))
    this.running ??= this.launch()
    return this.running
  }

  /** The running browser is about to be ended in favour of another, which is no failure of its own. */
  expectEnd(): void {
    this.isEndMeant = true
  }

  async stop(): Promise<void> {
    this.isClosing = true
    const browser = await this.running?.catch(() => null)
    await browser?.stop()
  }

  private async launch(): Promise<Browser> {
    try {
      const browser = await this.start()
      this.startedAt = Date.now()
      this.hasGivenUp = false
      void browser.ended.then(status => {
        this.running = null
        if (this.isClosing) return
        if (this.canBeQuit && status === 0) this.emit('quit')
        else void this.startAgain()
      })
      return browser
    } catch (error) {
      this.running = null
      throw error
    }
  }

  private async startAgain(): Promise<void> {
    if (this.isEndMeant || Date.now() - this.startedAt > SOUND_AFTER_MS) this.failures = 0
    this.isEndMeant = false
    this.emit('lost')
    while (!this.isClosing && ++this.failures <= MOST_FAILURES) {
      try {
        this.emit('back', await this.get())
        return
      } catch (error) {
        console.error('[browser] It could not be started again:', error)
        await new Promise(resolve => setTimeout(resolve, PAUSE_AFTER_FAILED_START_MS))
      }
    }
    if (this.isClosing) return
    this.failures = 0
    this.hasGivenUp = true
    this.emit('given-up')
  }
}
