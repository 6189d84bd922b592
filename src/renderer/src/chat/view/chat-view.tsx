/*
 * Puts a whole chat together: the conversation in its scroller, the question and message box
 * beneath, and on demand a search bar, a thread at the side, a menu and the fork dialog. `useChat`
 * supplies the snapshot and turns, `useScrolling` moves the view, and refs reach the message box
 * and the queue for what must happen at once. Chords, buttons and keys run through one table of
 * commands. Turns are named by their place in the whole conversation, although just the later part
 * of it may be loaded.
 */
import { ArrowDown, Search } from 'lucide-react'
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react'
import { sessionLink } from '../../../../shared/organisation/session-links'
import { IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { menuPointOf } from '../../ui/layers/menu-point'
import { isMac } from '../../ui/mac'
import over from '../../ui/over-session.module.css'
import { type ChatCommand, onChatCommand } from '../chat-commands'
import type { ComposerHandle } from '../composer/composer'
import { appendDraft, type Join } from '../composer/drafts'
import { useFileDrop } from '../composer/file-sources'
import { ChatContextMenu, type ChatMenuTarget } from '../context-menu/chat-context-menu'
import { chatMenuText } from '../context-menu/chat-menu-text'
import { ChatFind } from '../find/find-bar'
import { setHidesAgents } from '../find/hide-agents'
import { useMemoHostRef } from '../memo-hosts'
import type { QueueHandle } from '../queue/queued-messages'
import { firstPlace } from '../reading/held-turns'
import { ForkDialog } from '../threads/fork-dialog'
import { ForkNotice } from '../threads/fork-notice'
import { useForks } from '../threads/use-forks'
import { useOpenThread, useThreads } from '../threads/use-threads'
import { ChatActionsHost } from './chat-actions-host'
import { ChatBottom } from './chat-bottom'
import type { ChatViewProps } from './chat-props'
import styles from './chat-view.module.css'
import { Conversation } from './conversation'
import { copyPlain } from './copied-words'
import { CommandNotice } from './notes'
import { OwnMessages } from './own-messages'
import { commentOnPicked } from './picked-words'
import { scrollStepFor } from './scroll-keys'
import { SideThread, useThreadReveals } from './side-thread'
import { useChat } from './use-chat'
import { useInputMethod } from './use-input-method'
import { useNews } from './use-news'
import { rememberedLimit, useScrolling } from './use-scrolling'
import { useStrayKeys } from './use-stray-keys'

/**
 * Both the number of turns read at first and the step by which more are added, unless the view
 * sets its own `turnPage`.
 */
const CHAT_TURN_LIMIT = 200

/** An agent's session as a conversation, from which a person does the whole work. */
export const ChatView = (props: ChatViewProps) => <SessionChat key={props.sessionId} {...props} />

/**
 * Keyed by the session above, so another session mounts it anew. Its state and refs belong to one
 * session and need no resetting when the id changes.
 */
function SessionChat(props: ChatViewProps) {
  const { sessionId, onSessionLink, onOpenThreadSession, turnPage = CHAT_TURN_LIMIT, keys = {} } = props
  const { touch = false, readOnly = false, embedded = false, inPanel = false, isThread = false } = props
  const isPanelLike = embedded || inPanel
  /** There is room for a thread beside the chat. */
  const hasSide = !isPanelLike && !touch && !onOpenThreadSession

  // A session can stand in a panel and in its own chat. The prefix gives the panel a remembered
  // place and limit of its own, so neither overwrites the other's.
  const placeKey = inPanel ? `peek:${sessionId}` : sessionId
  // A remembered limit goes before the page size, so coming back reads as many turns as were open
  // before and the old place can be among them.
  const [limit, setLimit] = useState(rememberedLimit(placeKey) ?? turnPage)
  const [isBoxEmpty, setIsBoxEmpty] = useState(true)
  const chat = useChat(props, { limit, isWriting: !isBoxEmpty })
  useNews(chat)
  const { snapshot, turns, transport, messages, sending, hidesAgents } = chat
  // `content` keeps its identity until the turns, the number of waiting messages or the working
  // state change. A render for another reason, such as opening the menu, hands over the same
  // array.
  const scrolling = useScrolling({
    placeKey,
    limit,
    turnCount: turns.length,
    content: useMemo(
      () => [turns, sending.waiting.length, chat.working],
      [turns, sending.waiting.length, chat.working],
    ),
    firstTurn: snapshot && firstPlace(snapshot),
    hasNews: props.heard?.state === 'done',
  })
  const { scroller } = scrolling
  const [onlyMine, setOnlyMine] = useState(false)
  // The wanted turn may be one that the "only mine" view leaves out, so that view ends before the
  // scrolling is asked for.
  const reveal = (turn: number) => {
    setOnlyMine(false)
    scrolling.reveal(turn)
  }
  // The scroll position is held before the limit grows, because earlier turns come in above what
  // is being read. The larger of limit and loaded turns is the base: with a limit of 200, 230
  // turns loaded and a page of 200, the next limit is 430, a full page more, where 400 would add
  // just 170.
  const showEarlier = () => {
    scrolling.holdForEarlier()
    setLimit(Math.max(limit, turns.length) + turnPage)
  }

  const root = useRef<HTMLDivElement>(null)
  const composer = useRef<ComposerHandle>(null)
  const queue = useRef<QueueHandle>(null)
  // Put off by a timeout so that the current event and its state changes are done first. The ref
  // is read when the timeout runs, and a read-only chat has no box, in which case nothing happens.
  const focusComposer = () => setTimeout(() => composer.current?.focus())
  useStrayKeys(root, {
    focusBox: () => composer.current?.focus(),
    stopAgent: () => composer.current?.stopAgent(),
  })
  const goOnWriting = useInputMethod(root, scroller, () => composer.current?.focus())
  // Without a mounted message box, as in a read-only chat, the text is added to the session's
  // stored draft instead. `forSession` lets a caller name the session whose words these are,
  // rather than assume the one on screen.
  const editText = (text: string, forSession = sessionId, join?: Join) => {
    if (composer.current) composer.current.editText(text, forSession, join)
    else appendDraft(forSession, text, join)
  }

  /** The person may be writing in another pane, or a note. */
  const mayTakeKeyboard = () => {
    const holder = document.activeElement
    // No focused element, or the body, means that nobody is typing. Otherwise the element has to
    // lie within this chat.
    const isFree = !holder || holder === document.body || root.current!.contains(holder)
    // Something inside a `data-place` element keeps the keyboard even when it lies within the
    // chat.
    return isFree && !holder?.closest('[data-place]')
  }
  const followLink = (childId: string) => onSessionLink?.(sessionLink(childId))
  // Threads are wanted where they can be shown, beside the chat or as sessions of their own.
  // Panels and threads themselves go without, and so does a touch view that has no
  // `onOpenThreadSession`.
  const showsThreads = !isPanelLike && !isThread && (hasSide || onOpenThreadSession !== undefined)
  const { threads, isLoaded, load } = useThreads(transport, sessionId, showsThreads)
  const beside = useOpenThread({
    sessionId,
    threads,
    isLoaded: hasSide && isLoaded,
    load,
    onClosed: () => mayTakeKeyboard() && focusComposer(),
    openAsSession: followLink,
  })
  // The host's own way of opening a thread goes before the side. Undefined where there is neither.
  const openThread = onOpenThreadSession ?? (hasSide ? beside.open : undefined)
  const sideThread = hasSide ? beside.selected : null
  useThreadReveals({ sessionId, snapshot, thread: sideThread, turnPage, reveal, setLimit })
  /** Beside a thread, the session's memo stands in the chat's own corner. */
  const memoHost = useMemoHostRef(sessionId, sideThread && 'main')
  /** What had the keyboard when a thread was asked for: the press leaves it there. */
  const forkedFrom = useRef<Element | null>(null)
  const showsBeside = hasSide && transport.getThreads !== undefined
  // `show` answers whether the new thread was put beside the chat. It is while the focus is still
  // where it was when the fork was asked for, or where the chat may take the keyboard anyway. If
  // the person has since begun to write elsewhere, it answers false and leaves the side as it is.
  const forks = useForks(transport, sessionId, {
    onForked: () => void load(),
    show: childId => {
      const canShow = showsBeside && (document.activeElement === forkedFrom.current || mayTakeKeyboard())
      if (canShow) beside.show(childId)
      return canShow
    },
  })
  // `fork` is optional on a transport, so it is looked for before the action is offered.
  const canFork = transport.fork !== undefined && !readOnly && !isPanelLike && !isThread
  const fork = (place: number, withOptions: boolean) => {
    // `place` counts from the start of the conversation, while `turns` begins at the first one
    // loaded. If that is 120, place 125 is `turns[5]`. The snapshot is there, since a turn has to
    // be drawn before it can be forked.
    const { ts } = turns[place - firstPlace(snapshot!)]!
    // Noted before asking, because a dialog that opens may move the focus. On touch the options
    // are asked for whatever the caller wished.
    forkedFrom.current = document.activeElement
    forks.ask({ turnIndex: place, turnTs: ts }, withOptions || touch)
  }

  // Null while the search bar is closed. The count rises with each request, so that asking again
  // while it is open still changes `focusCount`: 1 on opening, then 2.
  const [find, setFind] = useState<{ count: number } | null>(null)
  // Rises with each change in the search field and goes to the question card while the bar is
  // open, where a new number marks a new search.
  const [searches, setSearches] = useState(0)
  const commands: Record<ChatCommand, () => void> = {
    focus: () => composer.current?.focus(),
    dictation: () => composer.current?.toggleDictation(),
    find: () => setFind(find => ({ count: (find?.count ?? 0) + 1 })),
    onlyMine: () => {
      // Needed just on the way out: the turns that return change the height around what is being
      // read, so its position is held before the state changes.
      if (onlyMine) scrolling.holdInSight()
      setOnlyMine(!onlyMine)
    },
    // Null means that there is no such choice in this chat, and the command then does nothing.
    hideAgents: () => hidesAgents !== null && setHidesAgents(!hidesAgents),
    pageUp: () => scrolling.byPage(-1),
    pageDown: () => scrolling.byPage(1),
  }
  // An effect event sees the commands of the latest render, so the subscription below needn't be
  // renewed each time they are rebuilt.
  const answer = useEffectEvent((command: ChatCommand) => commands[command]())
  useEffect(() => {
    // A chat in a panel or embedded beside another doesn't listen, so a command for the session
    // isn't carried out there as well. What `onChatCommand` returns serves as the effect's
    // cleanup.
    if (!isPanelLike) return onChatCommand(sessionId, command => answer(command))
  }, [sessionId, isPanelLike])

  // Bound to the capture phase, so it runs before the message box or anything else inside gets the
  // key. A key that means a scroll step is stopped here and its default prevented, which keeps it
  // from also moving the caret or scrolling natively. Other keys pass on untouched.
  const takeKey = (event: KeyboardEvent) => {
    // A thread beside the chat has keys of its own.
    const isOwn = event.target instanceof Element && event.target.closest('.chat-view') === root.current
    const step = isOwn && scrollStepFor(event)
    if (!step) return
    event.preventDefault()
    event.stopPropagation()
    const { pageUp, pageDown } = commands
    const steps = { pageUp, pageDown, end: scrolling.toEnd, top: scrolling.toTop }
    steps[step]()
  }
  const [, dropTarget] = useFileDrop(files => composer.current?.addFiles(files))

  const [menu, setMenu] = useState<ChatMenuTarget | null>(null)
  // On touch, or where there is no text to act on, it returns before setting a menu.
  const openMenu = (event: MouseEvent) => {
    const text = touch ? null : chatMenuText(event.target as Element, scroller.current!)
    if (!text) return
    // A comment on the picked words ends up in the message box, so it needs a chat that can be
    // written in, and a snapshot to find the words in.
    const canComment = !readOnly && snapshot !== null
    const comment = canComment
      ? commentOnPicked(text, scroller.current!, snapshot, chat.answerNumbers)
      : undefined
    setMenu({ ...menuPointOf(event), text, comment })
  }
  // In the "only mine" view a click on one's own message leaves that view and goes to the message
  // among its neighbours. A click that ends with text selected is left alone, so words can still
  // be marked and copied.
  const leaveOnlyMine = ({ target }: MouseEvent) => {
    if (!onlyMine || !(target instanceof Element) || getSelection()?.toString().trim()) return
    const row = target.closest<HTMLElement>('[data-turn-role="user"]')
    // Links, buttons and fields inside a message keep their own click and don't lead out of the
    // view.
    const isPressed = target.closest('button, a, input, textarea, [role="button"]') !== null
    if (row && !isPressed) reveal(Number(row.dataset['turn']))
  }

  // Built once and placed in one of two spots: at the top on touch, otherwise above the message
  // box.
  const notices = (
    <>
      {chat.waitingCommand !== null && (
        <div className={classes(over.chatNotice, styles.notice)}>
          <CommandNotice
            command={chat.waitingCommand}
            onOpen={props.onOpenTerminal}
            onDismiss={chat.dismissCommand}
          />
        </div>
      )}
      {forks.progress && (
        <div className={classes(over.chatNotice, styles.notice)}>
          <ForkNotice
            key={forks.progress.id}
            progress={forks.progress}
            onShow={showsBeside ? beside.show : onSessionLink && followLink}
            onDismiss={forks.dismiss}
          />
        </div>
      )}
    </>
  )

  return (
    <ChatActionsHost chat={chat} view={props}>
      <div
        ref={root}
        className={`chat-view ${styles.view}`}
        data-touch={touch}
        data-embedded={embedded || undefined}
        style={{ '--text-size-chosen': `${props.fontSize ?? 14}px` } as CSSProperties}
        onKeyDownCapture={takeKey}
        {...(readOnly ? {} : dropTarget)}
      >
        <div ref={memoHost} className={styles.main}>
          <OwnMessages
            messages={messages}
            scroller={scroller}
            column={scrolling.column}
            pinsLast={
              props.preferences?.pinLastMessage === true &&
              !embedded &&
              !sideThread &&
              // One that is on its way is the last, and in sight.
              sending.waiting.length === 0
            }
            onGo={scrolling.toTurn}
          />
          {touch && notices}
          {hasSide && !find && (
            <div className={classes(over.chatButtons, styles.tools)}>
              <IconButton
                title={keys.find ? `Find in Chat (${keys.find})` : 'Find in Chat'}
                aria-label="Find in Chat"
                onClick={commands.find}
              >
                <Search size={16} />
              </IconButton>
            </div>
          )}
          {find && (
            <ChatFind
              scroller={scroller}
              version={[turns.length, snapshot?.revision, onlyMine, chat.hidesOtherSessions].join()}
              focusCount={find.count}
              isPartial={chat.hasEarlier || snapshot?.truncated === true}
              onType={() => setSearches(searches + 1)}
              onGo={scrolling.toMatch}
              onClose={() => {
                setFind(null)
                // On touch, focusing the box would bring up the on-screen keyboard over the match
                // just found.
                if (!touch) focusComposer()
              }}
            />
          )}
          {/* biome-ignore lint/a11y/noStaticElementInteractions: its words have a menu, and lead out of "Mine" */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: so does the chip below */}
          <div
            ref={scroller}
            className={classes(over.chatText, styles.scroll)}
            data-only-mine={onlyMine || undefined}
            onScroll={scrolling.note}
            onContextMenu={openMenu}
            onClick={leaveOnlyMine}
            onCopy={copyPlain}
          >
            <div ref={scrolling.column} className={styles.column}>
              {find && <div className={over.findRoom} />}
              <Conversation
                chat={chat}
                view={props}
                queue={queue}
                onlyMine={onlyMine}
                isBoxEmpty={isBoxEmpty}
                onShowEarlier={showEarlier}
                onBeforeEdit={() => composer.current?.focus()}
                onEdit={editText}
                onFork={canFork ? fork : undefined}
                threads={threads}
                onOpenThread={openThread}
                litTurn={scrolling.litTurn}
                endFirst={touch && scrolling.isAtEnd}
              />
            </div>
          </div>
          <div className={styles.bottom}>
            {!scrolling.isAtEnd && scrolling.canJump && (
              <button
                type="button"
                className={classes(over.jump, styles.jump)}
                title={`Jump to the latest message${touch ? '' : ` (${isMac ? '⌘↓' : 'Ctrl+↓'})`}`}
                aria-label="Jump to the latest message"
                onMouseDown={event => event.preventDefault()}
                onClick={scrolling.toEnd}
              >
                <ArrowDown size={16} />
              </button>
            )}
            {!touch && notices}
            <ChatBottom
              chat={chat}
              view={props}
              composer={composer}
              search={find && searches}
              isReading={!scrolling.isAtEnd}
              onSend={(text, options) => {
                // These steps run at once and in the same event as the send, whose promise goes
                // back to the message box, so the result is dealt with there.
                chat.stopping.endLooking()
                chat.noteMessage(text)
                scrolling.pin()
                return sending.send(text, options)
              }}
              onSendQueuedNow={() => queue.current?.sendFirst() ?? false}
              onEmptyChange={setIsBoxEmpty}
              onlyMine={onlyMine}
              onToggleMine={commands.onlyMine}
              onToggleAgents={commands.hideAgents}
            />
          </div>
        </div>
        {sideThread && (
          <SideThread
            thread={sideThread}
            chat={chat}
            view={props}
            isNew={beside.isNew}
            onClose={beside.close}
          />
        )}
      </div>
      {menu && (
        <ChatContextMenu
          target={menu}
          sessionId={sessionId}
          transport={transport}
          onClose={() => setMenu(null)}
          onCopied={goOnWriting}
          onComment={text => editText(text)}
        />
      )}
      {forks.asked && (
        <ForkDialog
          place={forks.asked.place}
          refused={forks.asked.refused}
          agentName={chat.agentName}
          canCarryOver={snapshot?.agent != null && !snapshot.unavailable}
          touch={touch}
          onClose={forks.close}
          onFork={forks.start}
        />
      )}
    </ChatActionsHost>
  )
}
