/*
 * Holds the notes that stand where turns would be, and the notice that a command waits in the
 * terminal. They get their facts and callbacks as props, and those that offer a way out lead to
 * the terminal. Only ReadingNote has state: a timer that adds an explanation when reading takes
 * long.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { Button } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { Spinner } from '../../ui/measures'
import { DismissButton, Toast } from '../../ui/notices/toast'
import { TextButton } from '../text-button'
import styles from './chat-view.module.css'

const SLOW_READ_MS = 4000

/** While the conversation is read for the first time. */
export function ReadingNote({ isOffline = false }: { isOffline?: boolean | undefined }) {
  const [isSlow, setIsSlow] = useState(false)
  // Runs once for each time the note is mounted, so the wait starts anew if the note goes and
  // comes back. `true` is handed to `setIsSlow` when the time is up, and the cleanup stops a timer
  // whose note has gone.
  useEffect(() => {
    const timer = setTimeout(setIsSlow, SLOW_READ_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return (
    <div className={`${styles.empty} ${styles.late}`} role="status">
      <Spinner label="Reading" />
      <p>
        Reading the conversation…
        {isSlow && !isOffline && (
          <small>Taking longer than usual — the {computerWord} may be busy with other work.</small>
        )}
      </p>
    </div>
  )
}

/** There is an agent, and nobody has said anything to it. */
export const FirstMessageNote = ({ onOpenTerminal }: { onOpenTerminal(): void }) => (
  <div className={styles.empty}>
    <p>No conversation yet — write your first message below.</p>
    <p className={styles.aside}>
      Talked here before? <TextButton onClick={onOpenTerminal}>Open the terminal</TextButton>
    </p>
  </div>
)

interface LostNoteProps {
  folder: string
  /**
   * Shortens the folder to a tilde: with '/home/me', '/home/me/work' becomes '~/work'. The slash
   * in the comparison keeps '/home/men/work' whole, and the home folder itself is also written
   * out. When undefined, the comparison is with 'undefined/', which no absolute path begins with,
   * so the slice isn't reached.
   */
  home: string | undefined
  onOpenTerminal(): void
}

/** Whether it was deleted or lies elsewhere, nobody can tell. */
export const LostNote = ({ folder, home, onOpenTerminal }: LostNoteProps) => (
  <div className={styles.empty}>
    <p>
      This conversation isn't in {folder.startsWith(`${home}/`) ? `~${folder.slice(home!.length)}` : folder}{' '}
      any more.
    </p>
    <Button onClick={onOpenTerminal}>Open the terminal</Button>
  </div>
)

interface CommandNoticeProps {
  command: string
  onOpen(command: string): void
  onDismiss(): void
}

/** Whoever writes isn't taken to the terminal: the rest of the words would be keys there. */
export const CommandNotice = ({ command, onOpen, onDismiss }: CommandNoticeProps) => (
  <Toast
    tone="info"
    end={
      <>
        <Button
          kind="quiet"
          size="small"
          onClick={() => {
            // The notice is dismissed before the terminal is asked for. `command` belongs to this
            // render, so it is still there for the second call.
            onDismiss()
            onOpen(command)
          }}
        >
          Show Terminal
        </Button>
        <DismissButton onClick={onDismiss} />
      </>
    }
  >
    {command} waits in the terminal.
  </Toast>
)

/**
 * The Record type demands words for each reason, so a reason added to the snapshot fails the type
 * check until it has some here.
 */
const REASONS: Record<NonNullable<ConversationSnapshot['unavailable']>, ReactNode> = {
  'no-conversation':
    'No Claude Code or Codex conversation is linked to this session yet. Start claude or codex in the terminal and the chat follows it.',
  'not-found':
    'The conversation file for this session was not found. It may still be starting, or it was deleted.',
  'read-failed': 'The conversation file could not be read.',
}

interface UnavailableNoteProps {
  /**
   * Null isn't accepted: the caller checks first that there is a reason.
   */
  reason: NonNullable<ConversationSnapshot['unavailable']>
  onOpenTerminal(): void
}

export const UnavailableNote = ({ reason, onOpenTerminal }: UnavailableNoteProps) => (
  <div className={styles.empty}>
    <p>{REASONS[reason]}</p>
    <Button onClick={onOpenTerminal}>Open the terminal</Button>
  </div>
)
