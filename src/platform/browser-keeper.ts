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
  back: []
  'given-up': []
}

/** Keeps a browser running: where one ends by itself, the next takes its place. */
export class BrowserKeeper extends EventEmitter<BrowserKeeperEvents> {
  hasGivenUp = false
  private running: Promise<Browser> | null = null
  private startedAt = 0
  private failures = 0
  private isClosing = false

  constructor(private readonly start: () => Promise<Browser>) {
    super()
  }

  /** The running browser; starts one when there is none. */
  get(): Promise<Browser> {
    if (this.isClosing) return Promise.reject(new Error('The browser has ended'))
    this.running ??= this.launch()
    return this.running
  }

  /** Ends one that is of no use, as if it had ended by itself. */
  async replace(): Promise<void> {
    const browser = await this.running?.catch(() => null)
    await browser?.stop()
  }

  async stop(): Promise<void> {
    this.isClosing = true
    await this.replace()
  }

  private async launch(): Promise<Browser> {
    try {
      const browser = await this.start()
      this.startedAt = Date.now()
      this.hasGivenUp = false
      browser.onExit = () => void this.ended()
      return browser
    } catch (error) {
      this.running = null
      throw error
    }
  }

  private async ended(): Promise<void> {
    this.running = null
    if (this.isClosing) return
    if (Date.now() - this.startedAt > SOUND_AFTER_MS) this.failures = 0
    this.emit('lost')
    while (!this.isClosing && ++this.failures <= MOST_FAILURES) {
      try {
        await this.get()
        this.emit('back')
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
