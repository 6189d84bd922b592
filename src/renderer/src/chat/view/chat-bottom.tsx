/*
 * Draws the lower end of a chat: the agent's question when the snapshot has one, and beneath it
 * the message box, or a note when the chat is read-only. The two work together on a numbered
 * answer: a number typed in the box is kept here, shown on the card as picked, and sent when
 * either of them confirms it. Sending, stopping and the queue are passed through from the chat and
 * the parent.
 */
import { type Ref, useEffect, useRef, useState } from 'react'
import type { SendResult } from '../../../../shared/conversation/chat-result'
import type { SendOptions } from '../../../../shared/conversation/chat-transport'
import { computerWord } from '../../ui/mac'
import { Composer, type ComposerHandle } from '../composer/composer'
import { useComingDrafts } from '../hand-off/carry-draft'
import { PromptCard, showAnswers } from '../question/prompt-card'
import { useAnswering } from '../question/use-answering'
import type { ChatViewProps } from './chat-props'
import styles from './chat-view.module.css'
import { StatusChips } from './status-chips'
import type { Chat } from './use-chat'

interface ChatBottomProps {
  chat: Chat
  view: ChatViewProps
  composer: Ref<ComposerHandle>
  /** Which one, while the person looks for words in the chat. */
  search: number | null
  /** The person has gone back from the end of the chat. */
  isReading: boolean
  onSend(text: string, options?: SendOptions): Promise<SendResult>
  onSendQueuedNow(): boolean
  onEmptyChange(isEmpty: boolean): void
  onlyMine: boolean
  onToggleMine(): void
  onToggleAgents(): void
}

/** Where the person answers: the agent's question, and the message box. */
export function ChatBottom({ chat, view, composer, onSend, ...props }: ChatBottomProps) {
  const { snapshot, transport, agentName, working, refresh } = chat
  const { sessionId, preferences = {}, keys = {}, touch = false, embedded = false, inPanel = false } = view
  const isDraftComing = useComingDrafts(drafts => drafts[sessionId] === true)
  // Called without arguments on purpose of the signature: `onOpenTerminal` takes a command, and a
  // click event handed on by a button would otherwise arrive as one.
  const openTerminal = () => view.onOpenTerminal()
  const prompt = snapshot?.prompt ?? null

  // Tells a question that has just come up from one that was there already. The effect runs after
  // each render, so while the first render with a question is under way the ref still holds true
  // from the render before, and `disturbs` can be true. Afterwards it is false. A missing or old
  // snapshot doesn't count as "no question", so one that is found on loading isn't taken for new.
  const sawNoQuestion = useRef(false)
  useEffect(() => {
    sawNoQuestion.current = snapshot !== null && prompt === null && !chat.isOld
  })

  /** The number that was typed, as long as the question is the same. */
  const [pick, setPick] = useState<{ signature: string; number: number } | null>(null)
  // Tied to the question's signature, so a pick for an earlier question lapses by itself in the
  // render that brings another, without an effect to clear it.
  const picked = pick !== null && pick.signature === prompt?.signature ? pick.number : null
  // Numbers are offered for a question that can be answered from here and takes one choice.
  // Options for words of one's own are left out.
  const choices = prompt?.answerable && !prompt.multi ? prompt.options.filter(({ custom }) => !custom) : []
  // Options without a number drop out: 1, null and 3 become [1, 3]. The box gets null when there
  // is no question, but an empty list when there is one that numbers can't answer.
  const numbers = choices.flatMap(({ number }) => number ?? [])
  const cancelPick = () => setPick(null)
  const answering = useAnswering({
    sessionId,
    snapshot,
    transport,
    onAnswered: refresh,
    onWordsBack: chat.stopping.lookFor,
  })
  const confirmPick = () => {
    // Looked up by the number the person sees but answered by the option's own index, as the two
    // needn't agree. The null check matters: without it, confirming with nothing picked would
    // match the first option that has no number.
    const option = prompt?.options.find(({ number }) => number !== null && number === picked)
    // Cleared before the answer goes out, so that after the next render a second confirmation
    // finds nothing to send.
    setPick(null)
    if (option) void answering.answer({ optionIndex: option.index })
  }
  return (
    <>
      {prompt && (
        <div className={styles.card}>
          <PromptCard
            sessionId={sessionId}
            prompt={prompt}
            answering={answering}
            onOpenTerminal={openTerminal}
            picked={picked}
            onConfirmPick={confirmPick}
            onCancelPick={cancelPick}
            readOnly={view.readOnly ?? false}
            touch={touch}
            search={props.search}
            disturbs={props.isReading && sawNoQuestion.current}
          />
        </div>
      )}
      {view.readOnly ? (
        <p className={styles.viewOnly}>
          View only — pair this device again on the {computerWord} with “Code — can type” to write here.
        </p>
      ) : (
        <Composer
          ref={composer}
          sessionId={sessionId}
          transport={transport}
          agentName={agentName}
          codex={snapshot?.agent === 'codex'}
          working={working}
          isAway={snapshot?.isAway === true}
          promptOptions={prompt && numbers}
          pendingPick={picked !== null}
          isAnswered={answering.sending !== null}
          onPick={number => prompt && setPick({ signature: prompt.signature, number })}
          onConfirmPick={confirmPick}
          onAnswerFirst={showAnswers}
          onCancelPick={cancelPick}
          onOpenTerminal={openTerminal}
          preferences={preferences}
          touch={touch}
          autoFocus={!embedded && !inPanel && view.takesKeyboard !== false}
          escapeStops={!inPanel}
          placeholder={isDraftComing ? 'Fetching your words…' : view.placeholder}
          onSend={onSend}
          onInterrupt={chat.stopping.stop}
          queuedCount={chat.sending.queue.count}
          onSendQueuedNow={props.onSendQueuedNow}
          onEmptyChange={props.onEmptyChange}
          turns={snapshot?.turns}
          suggestion={snapshot?.suggestion ?? null}
          dictationKeys={keys.dictation}
          status={
            snapshot && (
              <StatusChips
                snapshot={snapshot}
                transport={transport}
                working={working}
                touch={touch}
                keys={keys}
                onlyMine={props.onlyMine}
                onToggleMine={props.onToggleMine}
                hidesAgents={chat.hidesAgents}
                onToggleAgents={props.onToggleAgents}
                onSend={onSend}
                onOpenTerminal={openTerminal}
              />
            )
          }
        />
      )}
    </>
  )
}
