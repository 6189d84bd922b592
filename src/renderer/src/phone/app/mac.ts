import { createStore } from 'zustand/vanilla'
import type { AnswerResult } from '../../../../shared/conversation/chat-result'
import type { PhoneMeResponse } from '../../../../shared/phone/api'
import type {
  PhoneSessionRow,
  PhoneSessionState,
  PhoneSessionsResponse,
} from '../../../../shared/phone/sessions'
import { NoAnswer, PhoneApiError } from '../requests/client'
import { macTime } from '../requests/mac-clock'
import { onAnswer, onPageReturn, tellConnectionBack } from '../requests/page-return'
import { reconnectDelay } from '../requests/repeating'
import { type ChatReading, type InSight, KnownSessions, LIST_LAG_MS } from './known-sessions'

const LIST_POLL_MS = 3000
const REFRESH_MIN_MS = 600
/** The first retry comes after a second. */
const FIRST_RETRY = 2

export interface MacState {
  /** Null before the Mac first said whether it lets this phone in. */
  me: PhoneMeResponse | null
  /** Null before the first list. */
  sessions: PhoneSessionsResponse | null
  /** The last request had no answer. */
  isOffline: boolean
  /** The list is being read after the person was away. */
  isRefreshing: boolean
  /** The session whose chat stands there as it is now, not as it was some time ago. */
  readChat: string | null
}

interface MacRequests {
  getMe(): Promise<PhoneMeResponse>
  getSessions(): Promise<PhoneSessionsResponse & { answeredAt: number }>
  getLastWordsAt(sessionId: string): Promise<number | null>
}

/** What the page knows of the Mac, kept current while somebody looks. */
export class Mac {
  readonly state = createStore<MacState>(() => ({
    me: null,
    sessions: null,
    isOffline: false,
    isRefreshing: false,
    readChat: null,
  }))
  /** Called with each list of the regular readings. */
  onList: ((sessions: readonly PhoneSessionRow[]) => void) | null = null

  private firstList: ReturnType<MacRequests['getSessions']> | null = null
  private issued = 0
  private shown = 0
  private retries = 0
  private timer: ReturnType<typeof setTimeout> | undefined
  private stopListening = () => {}
  /** When it last answered anything. */
  private answeredAt = 0

  private readonly known: KnownSessions

  constructor(
    private readonly requests: MacRequests,
    inSight: () => InSight | null = () => null,
  ) {
    this.known = new KnownSessions(inSight, requests.getLastWordsAt, () => this.showRows())
  }

  start(): void {
    const stopReturns = onPageReturn(wasAway => {
      if (!this.isIn()) void this.readMe()
      else if (wasAway) void this.refresh()
      else void this.poll()
    })
    const stopAnswers = onAnswer(() => {
      this.answeredAt = Date.now()
      if (this.isIn() && this.state.getState().isOffline) this.answered({})
    })
    this.stopListening = () => {
      stopReturns()
      stopAnswers()
    }
    // Whoever is let in has the list a moment earlier.
    this.firstList = this.requests.getSessions()
    this.firstList.catch(() => {})
    void this.readMe()
  }

  stop(): void {
    this.stopListening()
    clearTimeout(this.timer)
  }

  /** Asks whether the Mac lets this phone in, until it answers. */
  readonly readMe = async (): Promise<void> => {
    clearTimeout(this.timer)
    try {
      const me = await this.requests.getMe()
      this.retries = 0
      this.answered({ me })
    } catch {
      this.state.setState({ isOffline: true })
    }
    clearTimeout(this.timer)
    if (!this.isIn()) this.firstList = null
    if (this.isIn()) void this.poll()
    else if (this.state.getState().isOffline) this.retryLater()
  }

  /** Reads the list again, for whoever changed something in it. */
  readonly readSessions = async (): Promise<PhoneSessionRow[] | null> => {
    const number = ++this.issued
    const { firstList } = this
    this.firstList = null
    const { answeredAt, ...sessions } = await (firstList ?? this.requests.getSessions())
    // A newer one is on screen.
    if (number < this.shown) return null
    this.shown = number
    this.known.noteList(sessions.sessions, answeredAt)
    this.answered({ sessions: { ...sessions, sessions: this.known.rows } })
    return this.known.rows
  }

  /** For whoever can do without it: the next regular reading comes soon. */
  readonly readAgain = async (): Promise<void> => {
    await this.readSessions().catch(() => {})
  }

  /** For what the list says of an agent a moment later. */
  readonly readSoon = (): void => void setTimeout(() => void this.readAgain(), LIST_LAG_MS)

  readonly chatAsked = (reading: Promise<unknown>): void => this.known.noteChatAsked(reading)

  /** The open chat was read. */
  readonly chatRead = (sessionId: string, reading: ChatReading): void => {
    if (this.known.noteChat(sessionId, reading)) this.readSoon()
  }

  /** The person has answered a session's question, and needn't be told of it any more. */
  readonly answering = (sessionId: string, answer: Promise<AnswerResult>): void => {
    this.known.noteAnswer(sessionId, Infinity)
    void answer.then(({ status }) => {
      this.known.noteAnswer(sessionId, status === 'rejected' ? 0 : (macTime(Date.now()) ?? 0))
      this.readSoon()
    })
  }

  readonly chatClosed = (): void => this.known.noteChatClosed()

  readonly stateOf = (sessionId: string): PhoneSessionState | undefined =>
    this.known.rows.find(({ id }) => id === sessionId)?.state

  /** The page shows something else than before, or nobody looks at it. */
  sightChanged(left: InSight | null): void {
    this.known.noteSight(left, macTime(Date.now()))
  }

  /** The person has read on this phone how the session's last turn ended. */
  hasSeenEnd(row: PhoneSessionRow): boolean {
    return this.known.isSeen(row)
  }

  /** Changes the list at once, as the Mac now has it. Readings that are on their way may not know of it yet. */
  change(change: (rows: readonly PhoneSessionRow[]) => PhoneSessionRow[]): void {
    this.shown = ++this.issued
    this.known.change(change)
  }

  readonly renamed = (id: string, name: string): void =>
    this.change(rows => rows.map(row => (row.id === id ? { ...row, name } : row)))

  private showRows(): void {
    const { rows, readChat } = this.known
    this.state.setState(({ sessions }) => ({
      readChat,
      sessions: sessions && { ...sessions, sessions: rows },
    }))
  }

  private isIn(): boolean {
    return this.state.getState().me?.access === 'full'
  }

  private answered(news: Partial<MacState>): void {
    const wasOffline = this.state.getState().isOffline
    this.state.setState({ ...news, isOffline: false })
    if (wasOffline) tellConnectionBack()
  }

  private retryLater(): void {
    this.timer = setTimeout(
      () => {
        if (document.hidden) this.retryLater()
        else void this.readMe()
      },
      reconnectDelay(this.retries++ + FIRST_RETRY),
    )
  }

  private async poll(): Promise<void> {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => void this.poll(), LIST_POLL_MS)
    if (document.hidden) return
    const rows = await this.readOrNote()
    if (rows) this.onList?.(rows)
  }

  private async refresh(): Promise<void> {
    const begin = Date.now()
    this.state.setState({ isRefreshing: true })
    await this.readOrNote()
    setTimeout(() => this.state.setState({ isRefreshing: false }), begin + REFRESH_MIN_MS - Date.now())
  }

  private async readOrNote(): Promise<PhoneSessionRow[] | null> {
    const number = this.issued + 1
    const begin = Date.now()
    try {
      return await this.readSessions()
    } catch (error) {
      const isShutOut = error instanceof PhoneApiError && (error.status === 401 || error.status === 403)
      if (isShutOut) await this.readMe()
      // What was asked later got through: only this connection has died, and others may have with it.
      else if (number < this.shown) tellConnectionBack()
      // It is only slow: something larger is on its way as well.
      else if (error instanceof NoAnswer && this.answeredAt > begin) return null
      else this.state.setState({ isOffline: true })
      return null
    }
  }
}
