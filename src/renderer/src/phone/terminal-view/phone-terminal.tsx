import '@xterm/xterm/css/xterm.css'
import './font/font.css'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useStore } from 'zustand'
import { NOT_TYPED_MESSAGE } from '../../../../shared/phone/api'
import type { PhoneRole } from '../../../../shared/phone/state'
import { terminalColours } from '../../design/terminal-colours'
import { Segments } from '../../ui/choices'
import { InputLine } from './input-line'
import { KeyBar } from './key-bar'
import { type KeyBarItem, keySequence } from './keys'
import { LineSending, readLine, type WrittenLine } from './line-sending'
import styles from './phone-terminal.module.css'
import { PhoneSecretInput } from './secret-input'
import { SECRET_PROMPT_ROWS, secretPrompt } from './secret-prompt'
import { TerminalGrid } from './terminal-grid'
import { TerminalLink, type TerminalState } from './terminal-link'

interface PhoneTerminalProps {
  sessionId: string
  deviceRole: PhoneRole
  /** Beside the choice of the view, where the choice to type has its place. */
  lensRow: HTMLElement | null
  startsTyping: boolean
  /** The page has lost the Mac, and says so in its header, where there is room for one. */
  isOffline: boolean
  /** What the header says of the terminal's connection; null when there is nothing to say. */
  onWords(words: string | null): void
  /** The key bar and the input line have come. */
  onTyping(): void
  /** What goes to the Mac may answer an agent. */
  onKeyThatAnswers(): void
}

/** A session's terminal under a thumb. */
export default function PhoneTerminal(props: PhoneTerminalProps) {
  const host = useRef<HTMLDivElement>(null)
  const [link, setLink] = useState<TerminalLink | null>(null)
  const { sessionId } = props
  const noteAnswer = useEffectEvent(props.onKeyThatAnswers)
  useLayoutEffect(() => {
    const own = new TerminalLink(sessionId, host.current!, terminalColours())
    own.onKeyThatAnswers = () => noteAnswer()
    setLink(own)
    return () => own.end()
  }, [sessionId])
  return (
    <div className={styles.terminal} data-twk-private="Terminal">
      <TerminalGrid link={link} host={host}>
        {link && <StatusWords link={link} isOffline={props.isOffline} onWords={props.onWords} />}
      </TerminalGrid>
      {link && <Controls key={sessionId} {...props} link={link} />}
    </div>
  )
}

interface StatusWordsProps {
  link: TerminalLink
  isOffline: boolean
  onWords(words: string | null): void
}

/** Over the terminal stands only what is more than a moment's word, or has no header to stand in. */
function StatusWords({ link, isOffline, onWords }: StatusWordsProps) {
  const hasExited = useStore(link.state, state => state.status === 'exited')
  const isEmpty = useStore(link.state, state => state.size === null)
  const passing = useStore(link.state, passingWords)
  const tell = useEffectEvent(onWords)
  useEffect(() => {
    // On a good line, a terminal that shows its screen from before would only flicker.
    const timer = setTimeout(() => tell(passing), passing === CONNECTING || passing === LOST ? MOMENT_MS : 0)
    return () => {
      clearTimeout(timer)
      tell(null)
    }
  }, [passing])
  const inHeader = isOffline ? LOST : passing
  const own = hasExited ? EXITED : isEmpty ? (inHeader ?? CONNECTING) : null
  if (!own && !inHeader) return null
  return (
    <p className={styles.status} data-in-header={own === null || undefined} role="status">
      {own ?? inHeader}
    </p>
  )
}

const CONNECTING = 'Connecting…'
const LOST = 'Reconnecting…'
const EXITED = 'The shell in this session has exited.'
const MOMENT_MS = 300

function passingWords({ status, size, role, sending }: TerminalState): string | null {
  if (status === 'exited' || size === null) return null
  if (status !== 'live') return role === null ? CONNECTING : LOST
  if (sending === null) return null
  return sending === 'scrolling' ? 'Scrolling…' : 'Sending…'
}

/** What the Mac refused, and what types into the terminal. */
function Controls(props: PhoneTerminalProps & { link: TerminalLink }) {
  const { sessionId, deviceRole, lensRow, link } = props
  const notice = useStore(link.state, state => state.notice)
  const role = useStore(link.state, state => state.role)
  const canType = deviceRole === 'drive' && role !== 'watch'
  const [line, lines] = useLine(sessionId, link, canType)
  // A line that was written before is in sight, since notices may speak of it.
  const [isTyping, setIsTyping] = useState(
    props.startsTyping || line.text !== '' || line.sending !== undefined,
  )
  const tellTyping = useEffectEvent(props.onTyping)
  useEffect(() => {
    if (isTyping) tellTyping()
  }, [isTyping])
  const words = notice ?? (isTyping ? line.returned : null)
  return (
    <>
      {words && (
        <p className={styles.notice} role="status">
          {words}
        </p>
      )}
      {canType &&
        lensRow &&
        createPortal(
          <Segments
            label="View or type"
            value={isTyping ? 'type' : 'view'}
            choices={[
              { value: 'view', label: 'View' },
              { value: 'type', label: 'Type', title: 'Show the key bar and input line' },
            ]}
            onChange={choice => setIsTyping(choice === 'type')}
          />,
          lensRow,
        )}
      {canType && isTyping && <Typing link={link} line={line} lines={lines} />}
    </>
  )
}

/** The input line. One that was on its way when the page ended goes on, whether it is in sight or not. */
function useLine(sessionId: string, link: TerminalLink, canType: boolean) {
  const [line, setLine] = useState<WrittenLine>(() => readLine(sessionId))
  const [lines, setLines] = useState<LineSending | null>(null)
  useEffect(() => {
    if (!canType) return
    const own = new LineSending(sessionId, link, setLine)
    setLines(own)
    if (link.state.getState().status === 'live') own.goOn()
  }, [sessionId, link, canType])
  return [line, lines] as const
}

interface TypingProps {
  link: TerminalLink
  line: WrittenLine
  lines: LineSending | null
}

function Typing({ link, line, lines }: TypingProps) {
  const isLive = useStore(link.state, state => state.status === 'live')
  const prompt = useSecretPrompt(link)
  const [isCtrlHeld, setIsCtrlHeld] = useState(false)
  const [isPasswordSent, setIsPasswordSent] = useState(false)
  useEffect(() => {
    if (prompt !== null) setIsPasswordSent(false)
  }, [prompt])

  const press = (key: KeyBarItem) => {
    if (key.item === 'Ctrl') return setIsCtrlHeld(!isCtrlHeld)
    link.type(keySequence(key, link.emulator.modes.applicationCursorKeysMode, isCtrlHeld))
    setIsCtrlHeld(false)
  }
  return (
    <div className={styles.typing}>
      <KeyBar isLive={isLive} isCtrlHeld={isCtrlHeld} onKey={press} />
      {prompt === null ? (
        <InputLine
          line={line}
          isLive={isLive}
          isCtrlHeld={isCtrlHeld}
          isAfterPassword={isPasswordSent}
          onChange={text => lines?.write({ text, ...(line.sending && { sending: line.sending }) })}
          onControl={sequence => {
            link.type(sequence)
            setIsCtrlHeld(false)
          }}
          onSubmit={() => {
            if (line.sending) {
              if (line.text !== '') link.say(NOT_TYPED_MESSAGE)
            } else if (line.text === '') link.type('\r')
            else if (!lines?.send(line.text)) link.say(NOT_TYPED_MESSAGE)
          }}
        />
      ) : (
        <PhoneSecretInput
          key={prompt}
          prompt={prompt}
          connected={isLive}
          onSend={value => {
            const isSent = link.typeLine(value)
            setIsPasswordSent(isSent)
            return isSent
          }}
        />
      )}
    </div>
  )
}

const NO_QUESTION = 'What you type is hidden'

/** What the program in the terminal asks for that nobody may see. */
function useSecretPrompt(link: TerminalLink): string | null {
  useStore(link.state, state => state.screenVersion)
  const asksSecret = useStore(link.state, state => state.asksSecret)
  const { buffer, cols } = link.emulator
  const { active } = buffer
  const last = active.baseY + active.cursorY
  const rows = Array.from({ length: SECRET_PROMPT_ROWS }, (_, index) => last - SECRET_PROMPT_ROWS + 1 + index)
  const texts = rows
    .filter(row => row >= 0)
    .map(row => active.getLine(row)?.translateToString(true).trimEnd() ?? '')
  return secretPrompt(texts.join('\n'), cols) ?? (asksSecret ? texts.at(-1)!.trim() || NO_QUESTION : null)
}
