/*
 * Shows one session under a common head, as a chat or as a terminal, with its memo, related
 * sessions and an opened file over it. The session, the lens and the role come from the parent,
 * the memo and the file from the navigation's place; taps change them through callbacks or
 * navigation calls and they come back from there. The screen itself holds just passing things,
 * such as why the terminal was opened. One transport serves both the chat and the carrying of
 * drafts. The terminal reports back its status words and the keys that may have answered a
 * question.
 */
import {
  Menu as MenuIcon,
  MessageSquare,
  Network,
  NotebookPen,
  Search,
  SquareTerminal,
  X,
} from 'lucide-react'
import { Suspense, useEffect, useMemo, useState } from 'react'
import type { ChatPreferences } from '../../../../shared/conversation/preferences'
import type { PhoneSessionRow, PhoneSessionState } from '../../../../shared/phone/sessions'
import type { PhoneRole } from '../../../../shared/phone/state'
import { sendChatCommand } from '../../chat/chat-commands'
import { carryDraft, endTurn } from '../../chat/hand-off/carry-draft'
import { ChatView } from '../../chat/view/chat-view'
import { Button, IconButton } from '../../ui/button'
import { Segments } from '../../ui/choices'
import { Badge } from '../../ui/marks/labels'
import { Spinner } from '../../ui/measures'
import { LatePart } from '../app/late-part'
import { largePart, smallPart } from '../app/lazy-part'
import { rememberLens } from '../app/lenses'
import type { Mac } from '../app/mac'
import {
  backAndThen,
  closeFile,
  closeMemo,
  closePanel,
  layOver,
  openFile,
  openMemo,
  openPanel,
  RELATED_ENTRY,
  type SessionView,
  showView,
  usePlace,
} from '../app/navigation'
import { useRoomyHead } from '../app/use-wide'
import { PhoneRenameBar } from '../list/rename-bar'
import { PhoneHostTag, SessionDot } from '../list/session-marks'
import { forgetQuestion, shownBefore } from './last-shown'
import { type ChatListener, createPhoneChatTransport, PHONE_CHAT_TURN_PAGE } from './phone-transport'
import styles from './session-screen.module.css'

/**
 * These parts load on demand, so each has to stand inside a Suspense. They are made once, outside
 * the component: made while rendering, they would be new component types each time and lose their
 * state.
 */
const PhoneTerminal = largePart(() => import('../terminal-view/phone-terminal'))
const PhoneMemoPanel = smallPart(() => import('../memo/memo-panel'))
const PhoneRelatedSheet = smallPart(() => import('../panels/related-sheet'))
const OpenedFile = smallPart(() => import('../files/opened-file'))

const CHAT_FONT_SIZE = 15

/**
 * The screen keeps no copy of what it is given. A new name, for instance, goes up through
 * onRenamed and shows when it comes down again in session.
 */
interface SessionScreenProps {
  session: PhoneSessionRow
  lens: SessionView
  role: PhoneRole
  isWide: boolean
  /** How many other sessions wait for the person. */
  waitingElsewhere: number
  /**
   * Goes before the terminal's own words and before the spinner in the head.
   */
  isOffline: boolean
  /**
   * Shows the spinner in its plain style. When just isOld calls for it, it gets the late style
   * instead.
   */
  isRefreshing: boolean
  /** The chat shows what was just read, not what it showed some time ago. */
  isRead: boolean
  preferences: ChatPreferences
  isRelatedOpen: boolean
  threads: readonly PhoneSessionRow[]
  stateOf(sessionId: string): PhoneSessionState | undefined
  onMenu(): void
  /** It stays the same object. */
  listener: ChatListener & Pick<Mac, 'readSoon'>
  onRenamed(id: string, name: string): void
  onSessionLink(link: string): void
  /**
   * For a session picked in the related sheet or reached from an opened file. The chat opens its
   * threads through onOpenThread.
   */
  onOpenSession(sessionId: string): void
  onOpenThread(sessionId: string): void
}

/** One session, as a chat or as its terminal, with what belongs to it. */
export default function SessionScreen(props: SessionScreenProps) {
  const { session, role, listener } = props
  const { id, name, agent } = session
  // Renaming, carrying drafts, writing in the memo and opening files depend on this, and without
  // it the chat is read-only. The terminal is given the role itself.
  const isDriving = role === 'drive'
  // Without an agent there is no chat, so the lens is passed over and the terminal shown. The lens
  // counts again as soon as the session has an agent.
  const view = agent ? props.lens : 'terminal'
  // Asked once, when the screen mounts; a pointer that changes later is not noticed.
  const isTouch = useMemo(() => matchMedia('(pointer: coarse)').matches, [])
  // Made anew only when the listener is another object, which is why that has to stay the same. A
  // new transport knows neither which chat is open nor which conversations were shown.
  const transport = useMemo(
    () =>
      createPhoneChatTransport(
        (sessionId, path, line) => openFile({ sessionId, path, ...(line !== undefined && { line }) }),
        listener,
      ),
    [listener],
  )
  // True while the chat can show just a remembered conversation. shownBefore is asked without a
  // limit on purpose: with one, it would shorten what is kept, here in the middle of rendering.
  const isOld = view === 'chat' && !props.isRead && shownBefore(id) !== undefined
  // A memo that was opened in the list does not count here, even when it belongs to this session.
  const isMemoOpen = usePlace(({ memo }) => memo?.sessionId === id && !memo.isInList)
  const [isRenaming, setIsRenaming] = useState(false)
  /** The command that the chat opened the terminal for. */
  const [peek, setPeek] = useState<string | null>(null)
  /** The chat led there for something that only the terminal takes. */
  const [isForTyping, setIsForTyping] = useState(false)
  // With room, the choice of views stands in the head and the terminal gets an element of its own
  // there. Without it, both share the row below the head, and that row is what setLensRow
  // receives.
  const isHeadRoomy = useRoomyHead()
  /** Where the terminal puts what it has to choose. */
  const [lensRow, setLensRow] = useState<HTMLElement | null>(null)
  const [terminalWords, setTerminalWords] = useState<string | null>(null)
  // At most one of the two is shown. While either is there, the head leaves out the spinner, even
  // if a refresh is under way.
  const lineWords = props.isOffline ? 'Reconnecting…' : terminalWords
  const file = usePlace(place => place.file)

  // The effect itself does nothing and just returns its cleanup. That still holds the id it was
  // made with, so when the session changes, endTurn gets the one that is left.
  useEffect(() => () => endTurn(id), [id])
  // Goes to a view and remembers it for this session, whereas showView alone leaves the remembered
  // choice as it was. Going to the chat also ends the peek, so its bar is gone when the terminal
  // is opened again.
  const choose = (next: SessionView) => {
    if (next === 'chat') setPeek(null)
    rememberLens(id, next)
    // What was chosen lies below the memo.
    if (isMemoOpen) backAndThen(() => showView(id, next))
    else showView(id, next)
  }
  // For the person's own tap on the choice of views. The draft is carried first, while view still
  // names the side that is left.
  const switchTo = (next: SessionView) => {
    // Somebody who only watches has no draft to take along.
    if (isDriving) carryDraft(transport, id, view, next)
    setIsForTyping(false)
    choose(next)
  }
  // Made once and placed in one of two spots below, depending on the room in the head. Without an
  // agent it stays empty but is still there, because the terminal may need it as its row.
  const lens = (
    // Anew when an agent is found here: what the terminal has put into it would stand before the other choice.
    <div key={agent ? 'chat' : 'terminal'} ref={isHeadRoomy ? undefined : setLensRow} className={styles.lens}>
      {agent && (
        <Segments
          label="Chat or terminal"
          value={view}
          choices={[
            { value: 'chat', label: 'Chat', icon: <MessageSquare size={16} /> },
            { value: 'terminal', label: 'Terminal', icon: <SquareTerminal size={16} /> },
          ]}
          onChange={switchTo}
        />
      )}
    </div>
  )
  return (
    <main className={styles.screen}>
      {isRenaming && (
        <div className={styles.rename}>
          <PhoneRenameBar
            sessionId={id}
            name={name}
            onDone={next => {
              // Closes the bar at once. The head goes on showing the old name until the parent
              // hands down the new one.
              setIsRenaming(false)
              props.onRenamed(id, next)
            }}
            onCancel={() => setIsRenaming(false)}
          />
        </div>
      )}
      <header className={styles.head}>
        {!props.isWide && (
          <IconButton title="Sessions" onClick={props.onMenu}>
            <MenuIcon size={22} />
            {props.waitingElsewhere > 0 && (
              <span className={styles.badge} role="img" aria-label={`${props.waitingElsewhere} waiting`}>
                <Badge state="waiting">{props.waitingElsewhere}</Badge>
              </span>
            )}
          </IconButton>
        )}
        <div className={styles.name}>
          <SessionDot state={session.state} />
          {isDriving ? (
            <button
              type="button"
              className="truncate"
              title="Rename this session"
              onClick={() => setIsRenaming(true)}
            >
              {name}
            </button>
          ) : (
            <span className="truncate">{name}</span>
          )}
          {session.host && <PhoneHostTag host={session.host} state={session.hostState} />}
          {lineWords && (
            <small role="status">
              <i>· </i>
              {lineWords}
            </small>
          )}
          {(props.isRefreshing || isOld) && !lineWords && (
            <small role="status" className={props.isRefreshing ? undefined : styles.late}>
              <Spinner /> Refreshing…
            </small>
          )}
        </div>
        {/* Whatever it holds, what stands behind it stays where it is. */}
        {isHeadRoomy && <div ref={setLensRow} className={styles.lens} />}
        {(isDriving || session.memoPages) && (
          <IconButton
            title={memoTitle(session.memoPages)}
            aria-pressed={isMemoOpen}
            onClick={() => (isMemoOpen ? closeMemo() : openMemo({ sessionId: id, isInList: false }))}
          >
            <NotebookPen size={20} />
          </IconButton>
        )}
        {agent && (
          <IconButton
            title="Find in this chat"
            className={view === 'chat' ? undefined : styles.absent}
            onClick={() => sendChatCommand(id, 'find')}
          >
            <Search size={20} />
          </IconButton>
        )}
        <IconButton
          title="Related sessions"
          aria-pressed={props.isRelatedOpen}
          onClick={() => openPanel(RELATED_ENTRY)}
        >
          <Network size={20} />
        </IconButton>
        {isHeadRoomy && lens}
      </header>
      {!isHeadRoomy && lens}
      <div className={styles.body}>
        {/* The terminal says it itself. */}
        {props.isOffline && view === 'chat' && (
          <p className={styles.offline} role="status">
            Reconnecting…
          </p>
        )}
        {view === 'chat' ? (
          <div className={styles.chat}>
            <ChatView
              sessionId={id}
              transport={transport}
              fontSize={CHAT_FONT_SIZE}
              touch={isTouch}
              preferences={props.preferences}
              readOnly={!isDriving}
              isOffline={props.isOffline}
              heard={session}
              canOpenFiles={isDriving}
              turnPage={PHONE_CHAT_TURN_PAGE}
              isThread={session.thread === true}
              onSessionLink={props.onSessionLink}
              onOpenThreadSession={props.onOpenThread}
              layOver={layOver}
              onOpenTerminal={command => {
                // No command becomes null, which shows no bar and also clears what an earlier
                // visit left.
                setPeek(command ?? null)
                // Reaches the terminal as startsTyping and stays set until the person switches
                // views by the choice in the head; Back to Chat leaves it as it is.
                setIsForTyping(true)
                // The next time, the chat is there again: nobody chose the terminal.
                showView(id, 'terminal')
              }}
            />
          </div>
        ) : (
          <>
            {peek !== null && agent && (
              <div className={styles.peek}>
                <span className="truncate">
                  Opened for <code>{peek}</code>
                </span>
                <Button onClick={() => choose('chat')}>Back to Chat</Button>
                <IconButton title="Keep Terminal" onClick={() => setPeek(null)}>
                  <X size={20} />
                </IconButton>
              </div>
            )}
            <Suspense fallback={<LatePart />}>
              <PhoneTerminal
                sessionId={id}
                deviceRole={role}
                lensRow={lensRow}
                startsTyping={isForTyping}
                isOffline={props.isOffline}
                onWords={setTerminalWords}
                // An agent that is started by hand leaves the person where they type.
                onTyping={() => showView(id, 'terminal')}
                onKeyThatAnswers={() => {
                  // Called without a signature, because the key went to the terminal and names no
                  // question, so whichever one is remembered goes. Reading comes second: if a
                  // question is still open, the answer from the Mac can bring it back.
                  forgetQuestion(id)
                  listener.readSoon()
                }}
              />
            </Suspense>
          </>
        )}
        {isMemoOpen && (
          <Suspense fallback={<LatePart />}>
            <PhoneMemoPanel sessionId={id} name={name} canWrite={isDriving} onClose={closeMemo} />
          </Suspense>
        )}
      </div>
      <Suspense fallback={<LatePart />}>
        {props.isRelatedOpen && (
          <PhoneRelatedSheet
            sessionId={id}
            name={name}
            threads={props.threads}
            stateOf={props.stateOf}
            onClose={closePanel}
            onOpen={props.onOpenSession}
          />
        )}
        {isDriving && file && 'path' in file && file.sessionId === id && (
          <OpenedFile
            target={file}
            onClose={closeFile}
            onOpenChat={sessionId =>
              backAndThen(() => (sessionId === id ? choose('chat') : props.onOpenSession(sessionId)))
            }
          />
        )}
      </Suspense>
    </main>
  )
}

/**
 * Zero pages and an unknown number both give plain Memo, 1 gives "Memo, 1 page" and 3 gives "Memo,
 * 3 pages". It may stand below the component because it is first called when that renders, after
 * the whole module has run.
 */
const memoTitle = (pages: number | undefined) =>
  pages ? `Memo, ${pages} ${pages === 1 ? 'page' : 'pages'}` : 'Memo'
