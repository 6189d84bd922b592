import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import {
  type ChatRejection,
  MAX_CHAT_TEXT_LENGTH,
  type SendResult,
} from '../../../../shared/conversation/chat-result'
import type { ChatTransport, SendOptions } from '../../../../shared/conversation/chat-transport'
import { errorWords } from '../../../../shared/text/error-words'
import { Dictation } from '../dictation/dictation'
import { mayNameCommand, skillTriggerFor } from '../menus/commands'
import { type Attachment, attachmentOutcome, newAttachment, outgoingMessage, previewOf } from './attachments'
import { appendDraft, joinLines, onDraftReplaced, readDraft, saveDraft } from './drafts'

/** What a message box asks of the chat around it. */
export interface ComposerHost {
  transport: ChatTransport
  /** "Claude", or "the agent" while it isn't known. */
  agentName: string
  codex: boolean
  /** The numbers that pick an option of the question on screen; null when there is none. */
  promptOptions: readonly number[] | null
  /** An option is picked and waits to be confirmed. */
  pendingPick: boolean
  onPick(number: number): void
  onConfirmPick(): void
  onSend(text: string, options?: SendOptions): Promise<SendResult>
  /** Answers why the agent was not stopped, else null. */
  onInterrupt(): Promise<string | null>
}

export interface Notice {
  tone: 'error' | 'info'
  text: string
}

export interface ComposerContents {
  text: string
  /** Where the selection starts. */
  caret: number
  /** Set by whoever writes: the box takes the caret there. Each is a new object. */
  caretWanted: { at: number; takesKeyboard: boolean } | null
  attachments: readonly Attachment[]
  notice: Notice | null
  /** What the agent's own input box holds, and a quick reply that it kept from being sent. */
  busy: { draft: string; reply?: string } | null
  /** How many messages are on their way. */
  sending: number
  /** The one quick reply that is on its way. */
  quickReply: string | null
  /** Escape closed the menu; it may open again when the text changes. */
  isMenuClosed: boolean
}

/** Refusals that came when their session's box was gone, to be shown when it is back. */
const lateNotices = new Map<string, Notice>()

/** The files in the boxes of sessions that aren't on screen now, by session. */
const putAside = new Map<string, readonly Attachment[]>()

const shownBoxes = new Set<ComposerState>()

export const isBlank = (text: string) => text.trim() === ''

/**
 * What one session's message box holds and what happens to it. It lives as long as the box shows that session;
 * answers that come later go to the session's draft.
 */
export class ComposerState {
  readonly contents: StoreApi<ComposerContents>
  readonly dictation: Dictation
  /** When the box last sent something; 0 if it never did. */
  lastSendAt = 0
  compositionEndAt = 0

  constructor(
    readonly sessionId: string,
    /** Read anew at each use. */
    private readonly host: () => ComposerHost,
    private readonly readSelection: () => { selectionStart: number; selectionEnd: number },
  ) {
    const text = readDraft(sessionId)
    this.contents = createStore(() => ({
      text,
      caret: text.length,
      caretWanted: { at: text.length, takesKeyboard: false },
      attachments: [],
      notice: lateNotices.get(sessionId) ?? null,
      busy: null,
      sending: 0,
      quickReply: null,
      isMenuClosed: false,
    }))
    this.dictation = new Dictation({
      sessionId,
      agent: () => (host().codex ? 'codex' : 'claude'),
      read: () => {
        const { selectionStart, selectionEnd } = readSelection()
        return { text: this.get().text, selectionStart, selectionEnd }
      },
      write: (text, caret) => this.write(text, caret, false),
      showError: text => this.showError(text),
    })
  }

  private get = () => this.contents.getState()
  private set = (change: Partial<ComposerContents>) => this.contents.setState(change)

  /** Answers the function for when the box goes away. */
  show(): () => void {
    shownBoxes.add(this)
    lateNotices.delete(this.sessionId)
    const kept = putAside.get(this.sessionId)
    putAside.delete(this.sessionId)
    if (kept) this.set({ attachments: [...kept, ...this.get().attachments] })
    const stopListening = onDraftReplaced(this.sessionId, this.takeDraft)
    return () => {
      shownBoxes.delete(this)
      stopListening()
      const { attachments } = this.get()
      this.set({ attachments: [] })
      if (attachments.length > 0) putAside.set(this.sessionId, attachments)
    }
  }

  /** A text from elsewhere. Words that are being dictated would write over it. */
  private takeDraft = (text: string) => {
    this.dictation.leave()
    this.noteEmptied(text)
    const caret = text.length
    this.set({ text, caret, caretWanted: { at: caret, takesKeyboard: false }, isMenuClosed: true })
  }

  /** Every change of the text that begins here. With a caret, the box also takes the keyboard. */
  write(text: string, caret?: number, takesKeyboard = true): void {
    this.noteEmptied(text)
    this.set({
      text,
      isMenuClosed: false,
      ...(caret !== undefined && { caret, caretWanted: { at: caret, takesKeyboard } }),
    })
    saveDraft(this.sessionId, text, this.takeDraft)
  }

  private noteEmptied(text: string): void {
    if (isBlank(text) && !isBlank(this.get().text)) this.dictation.boxEmptied()
  }

  /** The person typed. A paste has just said itself whether it fitted. */
  type(text: string, caret: number, isPaste: boolean): void {
    if (!isPaste && this.get().notice?.tone === 'error') this.set({ notice: null })
    this.set({ caret })
    this.write(text)
  }

  /** For a text that the person wants to go on with. */
  editText(text: string, forSession = this.sessionId): void {
    if (forSession !== this.sessionId) {
      appendDraft(forSession, text)
      return
    }
    this.dictation.leave()
    const joined = joinLines(this.get().text, text)
    this.write(joined, joined.length)
  }

  isEmpty(): boolean {
    const { text, attachments } = this.get()
    return isBlank(text) && attachments.length === 0
  }

  async addFiles(files: Iterable<File>): Promise<void> {
    const added = [...files].map(file => ({ file, item: newAttachment(file) }))
    if (added.length === 0) return
    this.set({ attachments: [...this.get().attachments, ...added.map(({ item }) => item)] })
    await Promise.all(added.map(({ file, item }) => this.attach(file, item.id)))
  }

  private async attach(file: File, id: number): Promise<void> {
    void previewOf(file).then(previewUrl => previewUrl && this.changeAttachment(id, { previewUrl }))
    try {
      const result = await this.host().transport.attachFile(this.sessionId, file)
      this.changeAttachment(id, attachmentOutcome(result))
    } catch (error) {
      this.changeAttachment(id, { state: 'error', error: errorWords(error) })
    }
  }

  /** By now another box may hold it, or none. */
  private changeAttachment(id: number, change: Partial<Attachment>): void {
    const changed = (items: readonly Attachment[]) =>
      items.map(item => (item.id === id ? { ...item, ...change } : item))
    for (const box of new Set([this, ...shownBoxes])) {
      box.set({ attachments: changed(box.get().attachments) })
    }
    const kept = putAside.get(this.sessionId)
    if (kept) putAside.set(this.sessionId, changed(kept))
  }

  removeAttachment(id: number): void {
    this.set({ attachments: this.get().attachments.filter(item => item.id !== id) })
  }

  /** The send key and the Send button. */
  submit(): void {
    const { pendingPick, promptOptions, onPick, onConfirmPick } = this.host()
    const { text } = this.get()
    const [, digits] = /^\s*(\d{1,2})\s*$/.exec(text) ?? []
    if (pendingPick && isBlank(text)) onConfirmPick()
    else if (!promptOptions) void this.send()
    else if (digits && promptOptions.includes(Number(digits))) {
      onPick(Number(digits))
      this.write('')
    } else {
      this.showError('Answer the question above first — click an option or type its number.')
    }
  }

  /** Sends what the box holds, or another text in its place, which leaves the box alone. */
  async send(instead?: string, options?: SendOptions): Promise<void> {
    const { text, attachments, sending } = this.get()
    const message = instead ?? outgoingMessage(attachments, text)
    const isHeldBack =
      message.length > MAX_CHAT_TEXT_LENGTH || attachments.some(({ state }) => state === 'attaching')
    if (isBlank(message) || (instead === undefined && isHeldBack)) return

    let giveBack = (_result: ChatRejection) => {}
    let runs: number[] = []
    if (instead === undefined) {
      this.lastSendAt = Date.now()
      runs = this.dictation.takeForSend()
      this.write('')
      this.set({ attachments: [] })
      giveBack = () => this.giveBack(text, attachments, runs)
    }
    this.set({ sending: sending + 1, notice: null, busy: null })
    const result = await this.askHostToSend(message, options)
    this.set({ sending: this.get().sending - 1 })
    if (result.status === 'rejected') {
      giveBack(result)
      this.showRefusal(result, instead)
      return
    }
    this.dictation.sent(runs, text)
    if (result.status === 'queued') {
      const queued = `${this.host().agentName} is working — it gets this when the turn ends.`
      this.set({ notice: { tone: 'info', text: queued } })
    }
  }

  private async askHostToSend(message: string, options?: SendOptions): Promise<SendResult> {
    try {
      return await this.host().onSend(message, options)
    } catch (error) {
      return { status: 'rejected', reason: 'not_running', message: errorWords(error) }
    }
  }

  /** Nothing that was refused is lost, whatever was written meanwhile. */
  private giveBack(text: string, attachments: readonly Attachment[], runs: readonly number[]): void {
    if (!shownBoxes.has(this)) {
      if (readDraft(this.sessionId) === '') this.dictation.restore(runs)
      appendDraft(this.sessionId, outgoingMessage(attachments, text))
      return
    }
    const now = this.get()
    const isUntouched = now.text === '' && now.attachments.length === 0
    if (isUntouched) this.dictation.restore(runs)
    const joined = [text, now.text].filter(part => part !== '').join('\n\n')
    this.set({ attachments: [...attachments, ...now.attachments] })
    this.write(joined, joined.length, false)
  }

  private showRefusal({ reason, message, draft }: ChatRejection, reply?: string): void {
    const box = this.boxOnScreen()
    if (box && reason === 'input_busy' && draft) box.set({ busy: { draft, reply } })
    else this.showError(message)
  }

  private showError(text: string): void {
    const notice: Notice = { tone: 'error', text }
    const box = this.boxOnScreen()
    if (box) box.set({ notice })
    else lateNotices.set(this.sessionId, notice)
  }

  /** The person may have left and come back: then the session has a new box. */
  private boxOnScreen(): ComposerState | undefined {
    if (shownBoxes.has(this)) return this
    return [...shownBoxes].find(({ sessionId }) => sessionId === this.sessionId)
  }

  /** The person agreed that the agent's own input box is emptied first. */
  clearAndSend(): void {
    const { busy } = this.get()
    if (!busy) return
    const reply = this.isEmpty() ? busy.reply : undefined
    this.dismissBusy()
    void this.send(reply, { clearDraft: busy.draft })
  }

  dismissBusy(): void {
    this.set({ busy: null })
  }

  async stopAgent(): Promise<void> {
    const refusal = await this.host().onInterrupt().catch(errorWords)
    if (refusal === null) this.set({ notice: null })
    else this.showError(refusal)
  }

  /** Answers at once; the box stays as it is. The commands are null while nobody has asked for them. */
  async sendQuickReply(reply: string, known: readonly ChatCommand[] | null): Promise<void> {
    if (this.get().quickReply !== null) return
    this.set({ quickReply: reply })
    try {
      const commands = known ?? (mayNameCommand(reply) ? await this.readCommands() : [])
      await this.send(skillTriggerFor(reply, commands, this.host().codex))
    } finally {
      this.set({ quickReply: null })
    }
  }

  private async readCommands(): Promise<ChatCommand[]> {
    try {
      const commands = await this.host().transport.listCommands(this.sessionId)
      return commands.filter(({ source }) => source !== 'notice')
    } catch {
      return []
    }
  }

  closeMenu(): void {
    this.set({ isMenuClosed: true })
  }

  noteCaret(caret: number): void {
    if (caret !== this.get().caret) this.set({ caret })
  }

  /** Tells how much of a paste the box has no room for. */
  notePaste(pasted: string): void {
    const { selectionStart, selectionEnd } = this.readSelection()
    const room = MAX_CHAT_TEXT_LENGTH - this.get().text.length + selectionEnd - selectionStart
    const surplus = pasted.replaceAll('\r\n', '\n').length - room
    const [over, limit] = [surplus, MAX_CHAT_TEXT_LENGTH].map(count => count.toLocaleString())
    const text = `${over} characters of the paste did not fit: a message holds ${limit}.`
    this.set({ notice: surplus > 0 ? { tone: 'error', text } : null })
  }
}
