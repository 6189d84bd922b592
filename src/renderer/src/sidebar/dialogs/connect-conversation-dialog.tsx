/*
 * Lists the conversations that agents had in a session's folder and connects the picked one to the
 * session. useConversations loads the list and holds the pick; the dialog works out from the
 * program in front whether the pick can be connected, what the button says and whether the request
 * is forced. The rules for what is blocked and what is picked first come from conversation-choice.
 * A refusal leaves the dialog open with its message and a fresh list, while success ends in
 * onClose or onResumePrepared.
 */
import { RefreshCw } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import type {
  AgentConversationFailure,
  AgentConversationItem,
  AgentConversationList,
} from '../../../../shared/agent-conversations'
import { agentName } from '../../../../shared/agents'
import { Button, IconButton } from '../../ui/button'
import { FieldNote } from '../../ui/field'
import { Dialog, DialogButtons, DialogTitle } from '../../ui/layers/dialog'
import styles from './connect-conversation.module.css'
import { dateLabel, firstChoice, isBlocked, isRunning, itemKey, sizeLabel } from './conversation-choice'

interface ConnectConversationDialogProps {
  sessionId: string
  sessionName: string
  onClose(): void
  /** The command that resumes the conversation waits in the terminal. */
  onResumePrepared(sessionId: string): void
}

/** Ties a session by hand to a conversation that an agent had in its folder. */
export function ConnectConversationDialog(props: ConnectConversationDialogProps) {
  const { sessionId, sessionName, onClose, onResumePrepared } = props
  const { list, selected, select, isLoading, error, load, setError } = useConversations(sessionId)
  const [isConnecting, setIsConnecting] = useState(false)
  const kind = list?.front.kind
  // Codex is in front, but which conversation it has open is not known. isBlocked then lets
  // through each Codex item that isn't linked, and FrontNote warns that it may be the wrong one.
  const isUnverified = kind === 'codex' && list?.front.runningId === null
  // A pick that was started here goes without force even then. For another one the button reads
  // "Connect anyway".
  const force = isUnverified && selected !== undefined && !selected.startedHere
  // False while a list loads, so that no pick is sent from a list about to be replaced, and while
  // a request is under way.
  const canConnect = selected !== undefined && !isBlocked(selected, list) && !isLoading && !isConnecting

  const connect = async () => {
    // This also tells TypeScript that a conversation is selected, so its agent and id can be read
    // below.
    if (!canConnect) return
    setIsConnecting(true)
    setError('')
    try {
      const { agent, id } = selected
      // A resume is asked for just when a shell is in front. Whether a command was typed into the
      // terminal is read from the answer, and that decides which callback ends the dialog.
      const answer = await window.api.connectAgentConversation(sessionId, {
        agent,
        id,
        resume: kind === 'shell',
        force,
      })
      // A refusal comes as a value and not as a throw. The list is loaded again because its state
      // may have changed, and keepsError saves the message just set from being wiped by that load.
      if (isFailure(answer)) {
        setError(answer.error.message)
        await load({ keepsError: true })
      } else if (answer.typed) onResumePrepared(sessionId)
      else onClose()
    } catch (error) {
      console.error('[sidebar] a conversation could not be connected:', error)
      setError('Could not connect the conversation. Refresh the list and try again.')
    } finally {
      // After a refusal this waits for the reload as well, so the buttons stay disabled until the
      // new list is there.
      setIsConnecting(false)
    }
  }

  // Can't be dismissed while connecting, or the dialog would be gone before a refusal could be
  // shown in it.
  return (
    <Dialog label="Connect to agent conversation" width={520} onDismiss={() => !isConnecting && onClose()}>
      <DialogTitle>Connect to agent conversation</DialogTitle>
      <div className={styles.about}>
        <p className="truncate" title={sessionName}>
          {sessionName}
        </p>
        {list && (
          <p className="truncate" title={list.cwd}>
            {list.cwd} · In front: {list.front.kind}
          </p>
        )}
      </div>
      <div className={styles.body} aria-busy={isLoading}>
        {error && <FieldNote isProblem>{error}</FieldNote>}
        {isLoading && <p className={styles.hint}>Loading conversations…</p>}
        {!isLoading && list && (
          <>
            <FrontNote list={list} />
            {list.items.length === 0 && (
              <p className={styles.hint}>No conversations with a first message were found in this folder.</p>
            )}
            <div role="radiogroup" aria-label="Agent conversations">
              {list.items.map(item => (
                <Conversation
                  key={itemKey(item)}
                  item={item}
                  list={list}
                  isSelected={item === selected}
                  isDisabled={isConnecting || isBlocked(item, list)}
                  onSelect={() => select(itemKey(item))}
                />
              ))}
            </div>
            {list.truncated && (
              <p className={styles.hint}>
                Showing recent conversations only. Older conversations may not appear.
              </p>
            )}
          </>
        )}
      </div>
      <DialogButtons
        note={
          <IconButton
            title="Refresh conversations"
            disabled={isLoading || isConnecting}
            onClick={() => load()}
          >
            <RefreshCw size={16} />
          </IconButton>
        }
      >
        <Button data-autofocus disabled={isConnecting} onClick={onClose}>
          Cancel
        </Button>
        {kind !== 'claude' && (
          <Button kind="primary" disabled={!canConnect} onClick={connect}>
            {isConnecting
              ? 'Connecting…'
              : kind === 'shell'
                ? 'Connect & resume'
                : force
                  ? 'Connect anyway'
                  : 'Connect'}
          </Button>
        )}
      </DialogButtons>
    </Dialog>
  )
}

/**
 * Goes by the presence of the key, whatever its value.
 */
const isFailure = (answer: object): answer is AgentConversationFailure => 'error' in answer

/** The list, and what is picked in it. What is picked stays so as long as it can be connected. */
function useConversations(sessionId: string) {
  const [list, setList] = useState<AgentConversationList | null>(null)
  // A key and not the item, because each load brings new objects and the pick has to be found
  // again among them. Empty means that nothing is picked.
  const [selectedKey, setSelectedKey] = useState('')
  const [isLoading, setIsLoading] = useState(true)
  const [error, setError] = useState('')
  const isOpen = useRef(true)

  const load = useCallback(
    async ({ keepsError = false } = {}) => {
      setIsLoading(true)
      if (!keepsError) setError('')
      try {
        const answer = await window.api.listAgentConversations(sessionId)
        // An answer that arrives after the dialog has gone is dropped.
        if (!isOpen.current) return
        if (isFailure(answer)) setError(answer.error.message)
        else {
          setList(answer)
          // The updater sees the pick as it is now, not as it was when the load began. firstChoice
          // keeps it while it is free, else takes the likeliest or gives an empty key.
          setSelectedKey(before => firstChoice(answer, before))
        }
      } catch (error) {
        console.error('[sidebar] the conversations could not be listed:', error)
        setError('Could not load conversations. Try again.')
      } finally {
        setIsLoading(false)
      }
    },
    [sessionId],
  )
  useEffect(() => {
    // Has to be set here and not just by useRef: in development, React's Strict Mode runs an
    // effect, its cleanup and the effect again, and the ref would stay false and drop each answer.
    isOpen.current = true
    void load()
    return () => {
      isOpen.current = false
    }
  }, [load])
  // Undefined for an empty key or one the list doesn't have, which in turn disables the connect
  // button.
  const selected = list?.items.find(item => itemKey(item) === selectedKey)
  return { list, selected, select: setSelectedKey, isLoading, error, load, setError }
}

/** What has to be known of the program in front before anything is chosen. */
function FrontNote({ list: { front } }: { list: AgentConversationList }) {
  // isBlocked refuses each item in this case and the dialog leaves out its connect button, so the
  // note has to name the way on.
  if (front.kind === 'claude') {
    return (
      <p className={styles.warning}>
        Exit Claude first. Its running conversation is kept in sync automatically.
      </p>
    )
  }
  // Nothing can be connected here either, but the button is still drawn, disabled.
  if (front.kind === 'unknown') {
    return (
      <p className={styles.warning}>
        Could not inspect the program in front. Refresh the list before connecting.
      </p>
    )
  }
  if (front.kind === 'codex' && front.runningId === null) {
    return (
      <p className={styles.warning}>
        Codex is not holding a conversation file. This conversation may differ from the one on screen.
      </p>
    )
  }
  // No resume is requested for these, so the connection matters first at a later start.
  if (front.kind === 'other' || front.kind === 'none') {
    return <p className={styles.hint}>Connect saves the conversation for the next agent start.</p>
  }
  // A shell, or Codex with a known conversation, needs no note.
  return null
}

interface ConversationProps {
  item: AgentConversationItem
  list: AgentConversationList
  isSelected: boolean
  isDisabled: boolean
  onSelect(): void
}

/**
 * The label wraps the hidden radio button, so a click anywhere on the entry picks it. When a
 * conversation both runs and was started here, "Running here" wins.
 */
function Conversation({ item, list, isSelected, isDisabled, onSelect }: ConversationProps) {
  // Without a current conversation the left side is undefined and equals no agent, so the id is
  // never read from null.
  const isCurrent = list.current?.agent === item.agent && list.current.id === item.id
  return (
    <label className={styles.conversation} data-disabled={isDisabled}>
      <input
        type="radio"
        name="conversation"
        className="visually-hidden"
        checked={isSelected}
        disabled={isDisabled}
        onChange={onSelect}
      />
      <span className={styles.head}>
        <b>{agentName(item.agent)}</b>
        {dateLabel(item.startedAt)}
        {isRunning(item, list) ? (
          <span className={styles.running}>Running here</span>
        ) : (
          item.startedHere && <span className={styles.startedHere}>Started here</span>
        )}
        {isCurrent && <span>Connected</span>}
      </span>
      <span className={styles.words}>{item.firstMessage}</span>
      <span className={styles.foot}>
        Updated {dateLabel(item.updatedAt)} · {sizeLabel(item.bytes)}
      </span>
      {item.linkedTo && <span className={styles.linked}>Linked: {item.linkedTo.name}</span>}
    </label>
  )
}
