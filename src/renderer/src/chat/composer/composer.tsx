/*
 * Draws one session's message box and turns keys, pastes, drops and presses into calls on a
 * ComposerState. That object holds the text, files, caret and notices; the component subscribes to
 * it, and the object reads the newest props back through a ref. Effects tell it when the box is
 * shown, when a question, the work or a silence ends, and when turns arrive. Keys run through one
 * ordered list of rules: dictation first, then the menu, a suggestion, a waiting pick, queued
 * messages, stopping, and last of all sending.
 */
import { ArrowUp } from 'lucide-react'
import {
  type ChangeEvent,
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type WheelEvent,
} from 'react'
import { useStore } from 'zustand'
import { MAX_CHAT_TEXT_LENGTH } from '../../../../shared/conversation/chat-result'
import {
  type ChatPreferences,
  DEFAULT_QUICK_REPLIES,
  quickReplyColorOf,
} from '../../../../shared/conversation/preferences'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import { mentionNameFor } from '../../../../shared/organisation/session-catalog'
import { classes } from '../../ui/classes'
import { Spinner } from '../../ui/measures'
import { useOnePress } from '../../ui/one-press'
import { scrollSideways } from '../../ui/scroll-sideways'
import { DictationButton } from '../dictation/dictation-button'
import { choiceText, type MenuChoice } from '../menus/choices'
import { bumpUsage } from '../menus/command-usage'
import { mayNameCommand, skillTriggerFor } from '../menus/commands'
import { ComposerMenu, optionId } from '../menus/composer-menu'
import { composerPieces } from '../menus/tokens'
import { useComposerMenu } from '../menus/use-composer-menu'
import { AttachmentChips } from './attachment-chips'
import { outgoingMessage } from './attachments'
import { boxTitle, noticeWords, placeholderOf } from './box-words'
import styles from './composer.module.css'
import { type ComposerHost, ComposerState, isBlank } from './composer-state'
import { ComposerSuggestion } from './composer-suggestion'
import type { Join } from './drafts'
import { AttachButton, useFileDrop } from './file-sources'
import { InputBusyNote } from './input-busy-note'
import { enterSends, isSendKey, sendKeyName, sendsQueuedNow } from './keys'
import { MessageText } from './message-text'
import { FilesNote, Hint, NoticeLine } from './notes'
import { QuickReply, QuickReplyRow } from './quick-reply-row'

export interface ComposerHandle {
  focus(): void
  addFiles(files: Iterable<File>): void
  /** Puts a text into the box, or into the draft of the session that it belongs to. */
  editText(text: string, forSession?: string, join?: Join): void
  toggleDictation(): void
  /** As Escape in the box does. */
  stopAgent(): void
}

/**
 * The props are themselves the ComposerHost that the state asks, so whatever the state needs from
 * the chat has to come in here under the same name.
 */
export interface ComposerProps extends ComposerHost {
  ref?: Ref<ComposerHandle>
  sessionId: string
  working: boolean
  /** The session's machine can't be reached. */
  isAway?: boolean
  onCancelPick(): void
  onOpenTerminal(): void
  preferences: ChatPreferences
  /** The device has a coarse pointer. */
  touch?: boolean
  /** The box takes the keyboard when its session comes. */
  autoFocus?: boolean
  /** Escape in the box stops the agent. */
  escapeStops?: boolean
  placeholder?: string
  /** The chips in the row under the box. */
  status?: ReactNode
  turns?: readonly ConversationTurn[]
  /** What the agent proposes as the next message. */
  suggestion?: string | null
  queuedCount?: number
  /** Answers whether there was a message to send. */
  onSendQueuedNow?(): boolean
  onEmptyChange?(isEmpty: boolean): void
  /** The keys that start dictation, if there are any. */
  dictationKeys?: string
}

/** The chat's message box. Each session has its own draft, files and notes in it. */
export const Composer = (props: ComposerProps) => <SessionComposer key={props.sessionId} {...props} />

/**
 * The box looks whether the keyboard is free only after this wait, so a focus that something else
 * has taken by then is respected.
 */
const FOCUS_DELAY_MS = 150

/**
 * Composer's key mounts this anew for each session, so the refs and the state made here belong to
 * one sessionId as long as they live. Without the key, a change of session would go on writing to
 * the old draft.
 */
function SessionComposer(props: ComposerProps) {
  const { sessionId, transport, agentName, codex, working, promptOptions, pendingPick, preferences } = props
  const { isAnswered, isAway } = props
  const { touch = false, autoFocus = true, escapeStops = true, queuedCount = 0, suggestion = null } = props

  const box = useRef<HTMLTextAreaElement>(null)
  const host = useRef<ComposerHost>(props)
  // Runs after every render, without a dependency list, because the state is made once but must
  // see today's props. As a layout effect it comes before the cleanups of the plain effects below:
  // when hasGone('question') asks for promptOptions, it already finds the null that ended the
  // question.
  useLayoutEffect(() => {
    host.current = props
  })
  // Made once, by the initializer. The selection falls back to 0 and 0 while the textarea isn't
  // mounted.
  const [state] = useState(
    () =>
      new ComposerState(
        sessionId,
        () => host.current,
        () => box.current ?? { selectionStart: 0, selectionEnd: 0 },
      ),
  )
  const contents = useStore(state.contents)
  const { text, caretWanted, attachments, notice, busy, sending, isStopping, quickReply } = contents
  const { heldText, missed } = contents
  const { available: canDictate, phase } = useStore(state.dictation.state)
  const isDictating = phase !== 'idle'

  // The cleanup takes this state out of the shown boxes; a refusal that comes after that goes to
  // another box of the session, or waits for the next one.
  useEffect(() => state.show(), [state])
  useEffect(() => state.dictation.connect(transport.dictation), [state, transport.dictation])
  // Runs for each new caretWanted object, even one with the same position, and before the browser
  // paints. The focus comes first, because on touch the selection is set only in a box that has
  // the keyboard already.
  useLayoutEffect(() => {
    if (!caretWanted) return
    if (caretWanted.takesKeyboard) box.current!.focus()
    // On phones, a selection brings up the keyboard.
    if (touch && document.activeElement !== box.current) return
    box.current!.setSelectionRange(caretWanted.at, caretWanted.at)
  }, [caretWanted, touch])
  // An effect event, so the timer that is set once at mounting still reads the props of the moment
  // when it fires.
  const takeFreeKeyboard = useEffectEvent(() => {
    if (!touch && autoFocus && isKeyboardFree(box.current!, sessionId)) box.current!.focus()
  })
  useEffect(() => {
    const timer = setTimeout(takeFreeKeyboard, FOCUS_DELAY_MS)
    return () => clearTimeout(timer)
  }, [])

  /**
   * That a message waits for the end of the work is true only as long as one does, and as there is work. On a phone, the
   * message that waits says it close above.
   */
  const waits = queuedCount > 0 && working && promptOptions === null && !touch
  // Only an info notice without an "about" can be hidden here, such as the one that a message was
  // queued. Errors stay, and so does a notice like ANSWER_FIRST, which hasGone clears.
  const shownNotice = notice?.tone === 'info' && !notice.about && !waits ? null : notice
  const isEmpty = isBlank(text) && attachments.length === 0
  // As an effect event it isn't a dependency, so a new onEmptyChange function causes no call. The
  // parent hears once at mounting and then only when emptiness changes.
  const tellEmpty = useEffectEvent((empty: boolean) => props.onEmptyChange?.(empty))
  useEffect(() => tellEmpty(isEmpty), [isEmpty])

  // Repeats are dropped because the reply serves as the React key below. The defaults stand in
  // only when no list was set; an empty list stays empty and shows no row.
  const quickReplies =
    preferences.showQuickReplies === true
      ? [...new Set(preferences.quickReplies ?? DEFAULT_QUICK_REPLIES)].filter(reply => !isBlank(reply))
      : []
  const namesCommand = useMemo(() => mayNameCommand(text), [text])
  // The caret is clamped because a write without a caret keeps the old one: after sending a text
  // of 12 characters, the text is empty while the caret still says 12, and the menu gets 0.
  const { menu, commands } = useComposerMenu({
    transport,
    sessionId,
    codex,
    text,
    caret: Math.min(contents.caret, text.length),
    isClosed: contents.isMenuClosed || isDictating,
    wantsCommands: namesCommand || quickReplies.some(mayNameCommand),
  })
  const menuId = useId()
  const pieces = useMemo(
    () =>
      composerPieces(text, { commands: namesCommand ? commands : null, codex, sessionName: mentionNameFor }),
    [text, commands, namesCommand, codex],
  )

  // An empty list of options is still a question; only null means that there is none.
  const hasQuestion = promptOptions !== null
  // What the agent refused may be told before its question is shown.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is also no more to be said once the person answers
  useEffect(
    () => (hasQuestion ? () => state.hasGone('question') : undefined),
    [state, hasQuestion, pendingPick, isAnswered],
  )
  // The cleanup does the telling: it runs when working turns false, and also when the box goes
  // away. The silence below works the same way.
  useEffect(() => (working ? () => state.hasGone('work') : undefined), [state, working])
  useEffect(() => state.noteTurns(props.turns ?? []), [state, props.turns])
  useEffect(() => (isAway ? () => state.hasGone('silence') : undefined), [state, isAway])
  // Stricter than isEmpty: a single space ends it, since the suggestion is drawn where the text
  // would be.
  const isBare = text === '' && attachments.length === 0
  const shownSuggestion =
    isBare && !working && !hasQuestion && !pendingPick && !isDictating && !menu ? suggestion : null
  // On touch it is written without taking the keyboard, so using a suggestion doesn't bring up the
  // one on screen.
  const takeSuggestion = () => {
    if (shownSuggestion) state.write(shownSuggestion, shownSuggestion.length, !touch)
  }

  // Replaces what stands between the trigger and the caret with the choice and a space. It needs
  // an open menu. If the browser's own insertion works, the change comes back through onChange
  // like typing.
  const choose = (choice: MenuChoice) => {
    const { start } = menu!.trigger
    const written = `${choiceText(choice)} `
    box.current!.focus()
    box.current!.setSelectionRange(start, contents.caret)
    // As if it were typed, so that it can be undone.
    if (!document.execCommand('insertText', false, written)) {
      // For "see /re" with start 4, caret 7 and the choice "/review", this writes "see /review "
      // and puts the caret at 4 + 8 = 12.
      state.write(text.slice(0, start) + written + text.slice(contents.caret), start + written.length)
    }
    if (choice.kind === 'command') bumpUsage(choice.command.name)
  }
  /** There is nothing left to choose. */
  const isWrittenOut = (choice: MenuChoice) =>
    text.slice(menu!.trigger.start).split(/\s/, 1)[0] === choiceText(choice)
  const toggleDictation = () => {
    if (!canDictate) return
    // Enter and Escape end it there.
    box.current!.focus()
    state.dictation.toggle()
  }
  // Rebuilt at each render, so stopAgent sees the current working and escapeStops. It is built
  // after rendering, when addFiles, defined further down, already has its value.
  useImperativeHandle(props.ref, () => ({
    focus: () => box.current!.focus(),
    addFiles,
    editText: (...edited) => state.editText(...edited),
    toggleDictation,
    stopAgent: () => {
      if (working && escapeStops) void state.stopAgent()
    },
  }))
  const addFiles = (files: Iterable<File>) => {
    // Copied first, because an iterable may allow only one pass, and the files are both counted
    // and handed on. An empty list leaves the focus alone.
    const list = [...files]
    if (list.length === 0) return
    void state.addFiles(list)
    box.current!.focus()
  }

  /** The first rule that has a use for a key takes it; answers whether one did. */
  const takeKey = (event: KeyboardEvent): boolean => {
    const { key, shiftKey, altKey, ctrlKey, metaKey, repeat } = event
    const isSend = isSendKey(event, preferences, touch)
    const isEscape = key === 'Escape'
    const isPlainEnter = key === 'Enter' && !shiftKey

    // The box is read-only now, so no later rule may act: Escape and Enter, with Shift or without,
    // end the dictation, and other keys are left to the browser.
    if (isDictating) {
      if (isEscape) state.dictation.cancel()
      else if (key === 'Enter') state.dictation.stop()
      return isEscape || key === 'Enter'
    }
    // A send key passes the menu when the selected choice is already written out in full;
    // otherwise Enter would only choose the same word again instead of sending it.
    if (menu && !(isSend && isWrittenOut(menu.choices[menu.selected]!))) {
      const step = { ArrowDown: 1, ArrowUp: -1 }[key]
      const count = menu.choices.length
      // Adding count keeps the remainder from going negative: with 5 choices, up from 0 gives (0 -
      // 1 + 5) % 5 = 4, and down from 4 gives 10 % 5 = 0.
      if (step) menu.select((menu.selected + step + count) % count)
      else if (isPlainEnter || key === 'Tab') choose(menu.choices[menu.selected]!)
      else if (isEscape) state.closeMenu()
      if (step || isPlainEnter || key === 'Tab' || isEscape) return true
    }
    // With a modifier, Tab keeps its usual work, so Shift+Tab still moves the focus back.
    if (key === 'Tab' && shownSuggestion && !shiftKey && !altKey && !ctrlKey && !metaKey) {
      takeSuggestion()
      return true
    }
    // Stands before the rule that stops the agent, so Escape takes back the pick first. Once
    // something is written, the keys belong to the text again.
    if (pendingPick && isBlank(text)) {
      if (isEscape) props.onCancelPick()
      else if (isSend || (touch && isPlainEnter)) {
        // A key held down is still taken but confirms nothing a second time.
        if (!repeat) props.onConfirmPick()
      } else return false
      return true
    }
    // isComposing can be false outright, because handleKey lets no key of an input method get this
    // far. A quick reply on its way counts as sending too.
    const sendsQueued = sendsQueuedNow({
      isSendKey: isSend,
      isComposing: false,
      isRepeat: repeat,
      isBoxEmpty: isEmpty,
      queuedCount,
      hasQuestion,
      hasPick: pendingPick,
      isSending: sending > 0 || quickReply !== null,
      now: Date.now(),
      lastSendAt: state.lastSendAt,
      compositionEndAt: state.compositionEndAt,
    })
    if (props.onSendQueuedNow && sendsQueued) {
      // The key is used up even if there was nothing to send, but the time is noted only when a
      // message went.
      if (props.onSendQueuedNow()) state.lastSendAt = Date.now()
      return true
    }
    if (isEscape && working && escapeStops) {
      if (!repeat) void state.stopAgent()
      return true
    }
    // A repeated send key doesn't submit, yet it is reported as taken, so holding Enter puts no
    // line breaks into the box.
    if (isSend && !repeat) state.submit()
    return isSend
  }
  const handleKey = (event: KeyboardEvent) => {
    // An input method is at work; its keys have a code of their own in some browsers.
    if (event.nativeEvent.isComposing || event.keyCode === 229 || !takeKey(event)) return
    // Only for keys that a rule took: they neither act in the box nor reach React handlers further
    // up. All others keep their default.
    event.preventDefault()
    event.stopPropagation()
  }

  const handlePaste = (event: ClipboardEvent) => {
    const { files } = event.clipboardData
    if (files.length === 0) {
      // Comes before the browser inserts the text, so it measures against the old text and
      // selection. With 10 characters free and 4 selected, a paste of 20 has room for 14, and 6
      // are reported as surplus.
      state.notePaste(event.clipboardData.getData('text'))
      return
    }
    event.preventDefault()
    addFiles(files)
  }
  const [isDropping, dropTarget] = useFileDrop(addFiles)

  const isAttaching = attachments.some(attachment => attachment.state === 'attaching')
  const message = outgoingMessage(attachments, text)
  // The length is that of the message built from files and text, not of the text alone. A blank
  // message can still be submitted while a pick waits, since submit then confirms it.
  const hasNothingToSend = message.length > MAX_CHAT_TEXT_LENGTH || (isBlank(message) && !pendingPick)
  // Has two places below, one for an empty box and one for a box with content on touch, so it is
  // never drawn twice.
  const stop = <StopButton isStopping={isStopping} onStop={() => void state.stopAgent()} />

  return (
    <div className={styles.composer} data-touch={touch} data-asked={hasQuestion || undefined} {...dropTarget}>
      {menu && (
        <div className={styles.over}>
          <ComposerMenu id={menuId} menu={menu} onChoose={choose} />
        </div>
      )}
      {busy && (
        <div className={styles.busy}>
          <InputBusyNote
            key={busy.draft}
            draft={busy.draft}
            onClearAndSend={() => {
              state.clearAndSend()
              // The note disappears together with the button that was pressed, so the keyboard
              // goes back to the box.
              box.current!.focus()
            }}
            onDismiss={() => {
              state.dismissBusy()
              box.current!.focus()
            }}
          />
        </div>
      )}
      {shownNotice && (
        <NoticeLine
          {...shownNotice}
          text={noticeWords(shownNotice, touch)}
          onOpenTerminal={props.onOpenTerminal}
        />
      )}
      <FilesNote attachments={attachments} isHeld={heldText !== null} missed={missed} />
      {quickReplies.length > 0 && isBare && !hasQuestion && (
        <QuickReplyRow busy={quickReply !== null}>
          {quickReplies.map(reply => (
            <QuickReply
              key={reply}
              reply={commands ? skillTriggerFor(reply, commands, codex) : reply}
              color={quickReplyColorOf(preferences.quickReplyColors, reply)}
              isSending={reply === quickReply}
              disabled={quickReply !== null}
              onSend={() => void state.sendQuickReply(reply, commands)}
            />
          ))}
        </QuickReplyRow>
      )}
      <div className={classes(styles.box, isDropping && styles.isDropping)}>
        {attachments.length > 0 && (
          <AttachmentChips attachments={attachments} onRemove={id => state.removeAttachment(id)} />
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: a press beside the letters belongs to the box */}
        <div className={styles.line} onMouseDown={event => focusFromBeside(event, box.current!)}>
          <MessageText
            box={box}
            pieces={pieces}
            value={text}
            aria-label={`Message ${agentName}`}
            placeholder={shownSuggestion ? '' : placeholderOf({ ...props, touch, isDictating })}
            title={boxTitle(preferences, touch)}
            data-testid="chat-composer"
            data-app-shortcuts="true"
            data-dictating={isDictating || undefined}
            readOnly={isDictating}
            maxLength={MAX_CHAT_TEXT_LENGTH}
            aria-autocomplete="list"
            aria-controls={menu ? menuId : undefined}
            aria-activedescendant={menu ? optionId(menuId, menu.selected) : undefined}
            enterKeyHint={touch && enterSends(preferences, touch) ? 'send' : undefined}
            onKeyDown={handleKey}
            onCompositionEnd={event => {
              state.compositionEndAt = Date.now()
              // A word may have become shorter, of which no selection tells.
              state.noteCaret(event.currentTarget.selectionStart)
            }}
            onChange={(event: ChangeEvent<HTMLTextAreaElement>) => {
              const { value, selectionStart } = event.target
              // Lets type() keep an error notice: notePaste has just set it for this very change,
              // while ordinary typing clears it.
              const isPaste = (event.nativeEvent as InputEvent).inputType === 'insertFromPaste'
              state.type(value, selectionStart, isPaste)
            }}
            onSelect={event => state.noteCaret(event.currentTarget.selectionStart)}
            onPaste={handlePaste}
          >
            {shownSuggestion && (
              <span className={`truncate ${styles.suggestion}`} title={shownSuggestion} translate="no">
                {shownSuggestion}
              </span>
            )}
          </MessageText>
          {shownSuggestion && (
            <ComposerSuggestion text={shownSuggestion} touch={touch} onUse={takeSuggestion} />
          )}
          {/* There is no Escape on phones. When the work ends, nothing else comes where it was. */}
          {touch && working && !isEmpty && stop}
          <AttachButton onFiles={addFiles} />
          {canDictate && (
            <DictationButton phase={phase} keys={props.dictationKeys} onToggle={toggleDictation} />
          )}
          {working && isEmpty ? (
            stop
          ) : (
            <button
              type="button"
              className={styles.send}
              title={touch ? 'Send' : `Send (${sendKeyName(preferences, touch)})`}
              aria-label="Send"
              disabled={isDictating || (hasNothingToSend && !isAttaching)}
              // A press tells what it waits for.
              aria-disabled={isAttaching || undefined}
              onMouseDown={keepKeyboard}
              onClick={() => state.submit()}
            >
              {sending > 0 && isEmpty ? <Spinner label="Sending" /> : <ArrowUp size={16} />}
            </button>
          )}
        </div>
        {isDropping && <div className={styles.drop}>Drop files to attach</div>}
      </div>
      <div className={styles.under}>
        <div className={styles.status} onWheel={turnStatus}>
          {props.status}
        </div>
        {/* On a phone there is no room to say it twice: the file itself shows it. */}
        <Hint isAttaching={isAttaching && !touch} length={message.length} />
      </div>
    </div>
  )
}

/** Comes where Send was a moment ago. */
const StopButton = ({ isStopping, onStop }: { isStopping: boolean; onStop(): void }) => (
  <button
    {...useOnePress<HTMLButtonElement>()}
    type="button"
    className={`${styles.send} ${styles.stop}`}
    title="Stop the agent (Esc)"
    aria-label="Stop the agent"
    onMouseDown={keepKeyboard}
    onClick={onStop}
  >
    {isStopping ? <Spinner label="Stopping" /> : <i className={styles.square} />}
  </button>
)

/** The panels of the chips turn by themselves. */
const turnStatus = (event: WheelEvent<HTMLElement>) => {
  // Wheel events bubble up here from a panel that is open inside a chip, so it is the target that
  // decides.
  if (!(event.target as Element).closest('[role="dialog"]')) scrollSideways(event)
}

/**
 * Preventing the default of a mouse press keeps the focus where it was; the click still comes.
 */
const keepKeyboard = (event: { preventDefault(): void }) => event.preventDefault()

/** The person doesn't have to hit the text itself. */
function focusFromBeside(event: React.MouseEvent, box: HTMLTextAreaElement): void {
  // A press in the text keeps its default, which places the caret, and a button keeps its own
  // handling.
  if (event.target === box || (event.target as Element).closest('button')) return
  event.preventDefault()
  box.focus()
}

/** Only what lies around the message box has it, such as a page as a whole, or this session's terminal behind the chat. */
function isKeyboardFree(box: HTMLElement, sessionId: string): boolean {
  const holder = document.activeElement
  // True for the body, which holds the box, and for the box itself, since an element contains
  // itself.
  if (!holder || holder.contains(box)) return true
  const isTerminal = holder.matches('.xterm-helper-textarea')
  // A terminal that belongs to another session keeps the keyboard.
  return isTerminal && holder.closest<HTMLElement>('[data-session-id]')?.dataset['sessionId'] === sessionId
}
