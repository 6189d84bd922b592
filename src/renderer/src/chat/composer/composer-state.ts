import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import {
  type ChatRejection,
  MAX_CHAT_TEXT_LENGTH,
  type RejectionReason,
  type SendResult,
} from '../../../../shared/conversation/chat-result'
import type { ChatTransport, SendOptions } from '../../../../shared/conversation/chat-transport'
import { ATTACHMENT_IMAGE_REF } from '../../../../shared/conversation/file-mentions'
import { isWritten } from '../../../../shared/conversation/own-words'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import { chatPlace } from '../../../../shared/drafts'
import { errorWords } from '../../../../shared/text/error-words'
import { Dictation } from '../dictation/dictation'
import { mayNameCommand, skillTriggerFor } from '../menus/commands'
import { keepChatImage } from '../pictures/image-cache'
import {
  type Attachment,
  attachmentOutcome,
  newAttachment,
  outgoingMessage,
  pictureOf,
  previewOf,
} from './attachments'
import {
  appendDraft,
  type ChatDraft,
  changeAttachment,
  type Join,
  onDraftReplaced,
  readChatDraft,
  saveDraft,
  withMessage,
  withReturned,
} from './drafts'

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
  /** The question has an answer, which the agent doesn't have yet. */
  isAnswered: boolean
  onPick(number: number): void
  onConfirmPick(): void
  /** The person wants to send, and has to answer the question before. */
  onAnswerFirst(): void
  onSend(text: string, options?: SendOptions): Promise<SendResult>
  /** Answers why the agent was not stopped, else null. */
  onInterrupt(): Promise<string | null>
}

export interface Notice {
  tone: 'error' | 'info'
  text: string
  /** It is about the agent's question, its work or the silence of its machine, and goes with that. */
  about?: 'question' | 'work' | 'silence'
  /** The terminal is where it can be mended. */
  leadsToTerminal?: boolean
}

interface ComposerContents {
  text: string
  /** Where the selection starts. */
  caret: number
  /** Set by whoever writes: the box takes the caret there. Each is a new object. */
  caretWanted: { at: number; takesKeyboard: boolean } | null
  attachments: readonly Attachment[]
  notice: Notice | null
  /** What the agent's own input box holds, and a quick reply that it kept from being sent. */
  busy: { draft: string; reply?: string } | null
  /** What the person sent while files were on their way. It goes once they are there. */
  heldText: string | null
  /** The files that could not be attached, and of which the person has heard: the next message goes without them. */
  missed: readonly number[]
  /** How many messages are on their way. */
  sending: number
  /** The agent was asked to stop and hasn't answered. */
  isStopping: boolean
  /** The one quick reply that is on its way. */
  quickReply: string | null
  /** Escape closed the menu; it may open again when the text changes. */
  isMenuClosed: boolean
}

/** Refusals that came when their session's box was gone, to be shown when it is back. */
const lateNotices = new Map<string, Notice>()

const shownBoxes = new Set<ComposerState>()

export const isBlank = (text: string) => text.trim() === ''

/** What else a refusal goes with. */
const ABOUT: { [reason in RejectionReason]?: Pick<Notice, 'about'> } = {
  awaiting_input: { about: 'question' },
  not_running: { about: 'silence' },
}

const ANSWER_FIRST = 'Your answer is still on its way. This goes after it.'
const ANSWER_THERE = 'Your answer is there. Send your message now.'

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
  /** What goes once the answer before it is there, unless the person goes on writing. */
  private behindAnswer = ''
  private stopListening = () => {}
  /** What the box holds again, though the agent may have it. */
  private unseen: { message: string; sentAt: number } | null = null

  constructor(
    readonly sessionId: string,
    /** Read anew at each use. */
    private readonly host: () => ComposerHost,
    private readonly readSelection: () => { selectionStart: number; selectionEnd: number },
  ) {
    const { text, attachments } = readChatDraft(sessionId)
    this.contents = createStore(() => ({
      text,
      caret: text.length,
      caretWanted: { at: text.length, takesKeyboard: false },
      attachments,
      notice: lateNotices.get(sessionId) ?? null,
      busy: null,
      heldText: null,
      missed: [],
      sending: 0,
      isStopping: false,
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
    this.stopListening()
    this.stopListening = onDraftReplaced(this.sessionId, this.takeDraft)
    // It may have changed since the box was made.
    this.takeDraft(readChatDraft(this.sessionId))
    return () => {
      shownBoxes.delete(this)
      if (this.get().heldText === null) this.stopListening()
    }
  }

  private takeDraft = ({ text, attachments }: ChatDraft) => {
    if (attachments !== this.get().attachments) this.set({ attachments })
    if (text === this.get().text) return this.sendHeld()
    // Words that are being dictated would write over a text from elsewhere.
    this.dictation.leave()
    this.noteEmptied(text)
    const caret = text.length
    this.set({ text, caret, caretWanted: { at: caret, takesKeyboard: false }, isMenuClosed: true })
    this.letGo()
  }

  private sendHeld(): void {
    const { heldText, attachments } = this.get()
    if (heldText === null || attachments.some(({ state }) => state === 'attaching')) return
    this.letGo()
    void this.send()
  }

  /** What was changed since goes when the person sends it again. */
  private letGo(): void {
    if (this.get().heldText === null) return
    this.set({ heldText: null })
    if (!shownBoxes.has(this)) this.stopListening()
  }

  /** Every change of the text that begins here. With a caret, the box also takes the keyboard. */
  write(
    text: string,
    caret?: number,
    takesKeyboard = true,
    attachments = readChatDraft(this.sessionId).attachments,
  ): void {
    this.noteEmptied(text)
    if (text !== this.get().text) this.letGo()
    this.set({
      text,
      attachments,
      isMenuClosed: false,
      ...(caret !== undefined && { caret, caretWanted: { at: caret, takesKeyboard } }),
    })
    saveDraft(this.sessionId, { text, attachments }, this.takeDraft)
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
  editText(text: string, forSession = this.sessionId, join?: Join): void {
    if (forSession !== this.sessionId) {
      appendDraft(forSession, text, join)
      return
    }
    this.dictation.leave()
    const draft = withMessage(readChatDraft(this.sessionId), text, join)
    this.write(draft.text, draft.text.length, true, draft.attachments)
  }

  isEmpty(): boolean {
    const { text, attachments } = this.get()
    return isBlank(text) && attachments.length === 0
  }

  async addFiles(files: Iterable<File>): Promise<void> {
    const added = [...files].map(file => ({ file, item: newAttachment(file) }))
    if (added.length === 0) return
    saveDraft(this.sessionId, { attachments: [...this.get().attachments, ...added.map(({ item }) => item)] })
    await Promise.all(added.map(({ file, item }) => this.attach(file, item.id)))
  }

  private async attach(file: File, id: number): Promise<void> {
    const change = (change: Partial<Attachment>) => changeAttachment(this.sessionId, id, change)
    void previewOf(file).then(previewUrl => previewUrl && change({ previewUrl }))
    try {
      const result = await this.host().transport.attachFile(this.sessionId, file)
      if (result.status === 'attached') {
        // Its message shows it from the start, and a phone need not load what it has sent.
        const picture = await pictureOf(file)
        if (picture) keepChatImage(this.sessionId, ATTACHMENT_IMAGE_REF + result.path, picture)
      }
      change(attachmentOutcome(result))
    } catch (error) {
      change({ state: 'error', error: errorWords(error) })
    }
  }

  removeAttachment(id: number): void {
    this.letGo()
    saveDraft(this.sessionId, { attachments: this.get().attachments.filter(item => item.id !== id) })
  }

  /** The send key and the Send button. */
  submit(): void {
    const { pendingPick, isAnswered, promptOptions, onPick, onConfirmPick, onAnswerFirst } = this.host()
    const { text } = this.get()
    // Input methods for Japanese and Chinese write wider digits.
    const [, digits] = /^\s*(\d{1,2})\s*$/.exec(text.normalize('NFKC')) ?? []
    if (pendingPick && isBlank(text)) onConfirmPick()
    else if (!promptOptions) void this.send()
    else if (isAnswered) {
      this.behindAnswer = text
      this.set({ notice: { tone: 'info', text: ANSWER_FIRST, about: 'question' } })
    } else if (digits && promptOptions.includes(Number(digits))) {
      onPick(Number(digits))
      this.write('')
    } else {
      const how = promptOptions.length > 0 ? ' — choose an option or type its number' : ''
      this.set({
        notice: { tone: 'error', text: `Answer the question above first${how}.`, about: 'question' },
      })
      onAnswerFirst()
    }
  }

  hasGone(what: NonNullable<Notice['about']>): void {
    const { notice } = this.get()
    if (notice?.about !== what) return
    const canSendNow = notice.text === ANSWER_FIRST && !this.host().promptOptions
    if (canSendNow && this.get().text === this.behindAnswer) return void this.send()
    this.set({ notice: canSendNow ? { tone: 'info', text: ANSWER_THERE, about: 'work' } : null })
  }

  /** Sends what the box holds, or another text in its place, which leaves the box alone. */
  async send(instead?: string, options?: SendOptions): Promise<void> {
    const { text, attachments, missed, sending } = this.get()
    const isFromBox = instead === undefined
    const message = instead ?? outgoingMessage(attachments, text)
    if (isFromBox && attachments.some(({ state }) => state === 'attaching')) {
      this.set({ heldText: text, notice: null })
      return
    }
    const failed = attachments.filter(({ state }) => state === 'error').map(({ id }) => id)
    if (isFromBox && failed.some(id => !missed.includes(id))) return this.set({ missed: failed })
    if (isBlank(message) || (isFromBox && message.length > MAX_CHAT_TEXT_LENGTH)) return

    const runs = isFromBox ? this.dictation.takeForSend() : []
    this.set({ sending: sending + 1, notice: null, busy: null })
    const sentAt = Date.now()
    const answer = this.askHostToSend(message, {
      ...options,
      ...(isFromBox && { draft: chatPlace(this.sessionId) }),
    })
    // Only now: whatever ends in between, the message is either on its way or still here.
    if (isFromBox) {
      this.lastSendAt = sentAt
      this.write('', undefined, false, [])
    }
    const result = await answer
    this.set({ sending: this.get().sending - 1 })
    if (result.status === 'rejected') {
      if (isFromBox) this.giveBack(text, attachments, runs)
      if (isFromBox && result.reason === 'unseen') this.unseen = { message, sentAt }
      this.showRefusal(result, instead)
      return
    }
    this.dictation.sent(runs, text)
    if (result.status === 'queued') {
      const queued = `${this.host().agentName} is working — it gets this when the turn ends.`
      this.set({ notice: { tone: 'info', text: queued } })
    }
  }

  /** The agent may turn out to have what was given back. Whatever the person has changed since stays. */
  noteTurns(turns: readonly ConversationTurn[]): void {
    if (!this.unseen || !isWritten(this.unseen.message, this.unseen.sentAt, turns)) return
    const { text, attachments } = this.get()
    if (outgoingMessage(attachments, text) === this.unseen.message) {
      this.write('', undefined, false, [])
      this.set({ notice: null })
    }
    this.unseen = null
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
    const now = readChatDraft(this.sessionId)
    if (now.text === '' && now.attachments.length === 0) this.dictation.restore(runs)
    const joined = withReturned(this.sessionId, now.text, text)
    this.write(joined, joined.length, false, [...attachments, ...now.attachments])
  }

  private showRefusal({ reason, message, draft }: ChatRejection, reply?: string): void {
    const box = this.boxOnScreen()
    if (box && reason === 'input_busy' && draft) box.set({ busy: { draft, reply } })
    else if (reason === 'no_agent') this.showError(message, { leadsToTerminal: true })
    else this.showError(message, ABOUT[reason])
  }

  private showError(text: string, more: Partial<Notice> = {}): void {
    const notice: Notice = { tone: 'error', text, ...more }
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
    if (this.get().isStopping) return
    this.set({ isStopping: true })
    const refusal = await this.host().onInterrupt().catch(errorWords)
    this.set({ isStopping: false })
    if (refusal === null) this.set({ notice: null })
    else this.showError(refusal, { about: 'work' })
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
