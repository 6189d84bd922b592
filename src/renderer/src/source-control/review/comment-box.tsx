/*
 * Turns a comment and the picked diff lines into a prompt and places it in the input of a chosen
 * session. The review store supplies the path, the picks and the hunks, while the comment is a
 * draft of its own. Sending takes one of two ways, into the chat's draft or into the terminal
 * through window.api. Only after that has worked is the comment cleared, the review closed and the
 * person led to the session. A failure leaves the review open with the comment in place.
 */
import { Send } from 'lucide-react'
import { useRef, useState } from 'react'
import type { Workspace } from '../../../../shared/records/workspaces'
import { errorWords } from '../../../../shared/text/error-words'
import { appendDraft } from '../../chat/composer/drafts'
import { readModel } from '../../model/model'
import { onScreenSessionIds, viewedSessionId } from '../../model/on-screen'
import { chooseSession } from '../../model/select-session'
import { focusSessionInput, showsChat } from '../../model/session-view/input-focus'
import { SessionIcon } from '../../session-parts/marks/session-icon'
import { Button } from '../../ui/button'
import { useDraftText } from '../../ui/drafts'
import { FieldNote, TextArea } from '../../ui/field'
import { Select } from '../../ui/layers/select'
import { isMac } from '../../ui/mac'
import { showToast } from '../../ui/notices/toast'
import { pickedLines } from './picks'
import { buildReviewPrompt } from './prompt'
import styles from './review-dialog.module.css'
import { closeReview, showProblem, useReview } from './review-state'

const SEND_KEYS = isMac ? '⌘↵' : 'Ctrl+Enter'

/** What an agent is told about the picked lines. It waits in the session's input until the person sends it there. */
export function CommentBox({ workspace }: { workspace: Workspace }) {
  const { id, sessions } = workspace
  const path = useReview(review => review.selectedPath)
  const picks = useReview(review => review.picks)
  // The key holds the workspace's id, so each workspace has its own unfinished comment.
  const [comment, write] = useDraftText(`review:${id}`)
  // Worked out once, when the box is mounted. A later change of the session in view doesn't move
  // the choice.
  const [targetId, setTargetId] = useState(() => firstTarget(workspace))
  const [isSending, setIsSending] = useState(false)
  const field = useRef<HTMLTextAreaElement>(null)
  // Looked up on each render: if the chosen session is gone, target is undefined and sending is
  // blocked.
  const target = sessions.find(session => session.id === targetId)
  // Also tells TypeScript that path and target are set, which send relies on after its first line.
  const canSend = comment.trim() !== '' && target !== undefined && !isSending && path !== null
  const count = picks.keys.size

  const send = async () => {
    // The keyboard shortcut gets here without the button, so its disabled state is no protection
    // against an empty comment or a second send.
    if (!canSend) return
    setIsSending(true)
    // The diff is read at the moment of sending, so the box needn't render again when it changes.
    // Without a diff or picks the list is empty, and the comment goes out without cited lines.
    const lines = pickedLines(useReview.getState().fileDiff?.hunks ?? [], picks)
    const prompt = buildReviewPrompt(path, lines, comment.trim())
    try {
      // The chat would lie over it in the terminal, and refuse the next message because of it.
      if (showsChat(target.id)) appendDraft(target.id, prompt)
      else {
        const answer = await window.api.typeReview(target.id, prompt)
        // A refusal comes back as an answer, not as an error. Throwing it brings both kinds of
        // failure to the same catch.
        if (!answer.success) throw new Error(answer.error || 'Failed to send to terminal')
      }
      write('')
      closeReview()
      showWhere(workspace, target)
    } catch (error) {
      showProblem(errorWords(error))
      // Reset only on failure, to allow another try. After a success the review has been closed.
      setIsSending(false)
    }
  }

  return (
    <footer className={styles.foot}>
      <div className={styles.status}>
        {count > 0 ? (
          <b>
            {count} line{count === 1 ? '' : 's'} selected
          </b>
        ) : (
          'Click lines to cite them (shift-click for a range)'
        )}
        {sessions.length > 0 && (
          <div className={styles.target} title="Which agent receives this comment">
            <Select
              label="Which agent receives this comment"
              choices={sessions.map(session => ({
                value: session.id,
                label: session.name,
                icon: <SessionIcon session={session} logo={undefined} />,
              }))}
              value={targetId ?? ''}
              placeholder="Choose a session"
              onChange={setTargetId}
            />
          </div>
        )}
      </div>
      <TextArea
        ref={field}
        rows={2}
        aria-label="Comment"
        placeholder={
          path === null ? 'Select a file first' : `What should the agent change here?  (${SEND_KEYS} to send)`
        }
        disabled={path === null}
        value={comment}
        onChange={event => write(event.target.value)}
        onKeyDown={event => {
          // Either modifier works on every platform, though the hint names just one. Enter alone
          // still makes a new line.
          if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
          event.preventDefault()
          void send()
        }}
      />
      <Button
        kind="primary"
        icon={<Send size={14} />}
        title={`Send to the selected agent's terminal (${SEND_KEYS})`}
        disabled={!canSend}
        onClick={send}
      >
        Send
      </Button>
      {sessions.length === 0 && (
        <FieldNote>This workspace has no terminal session to send feedback to.</FieldNote>
      )}
    </footer>
  )
}

/** The session in view, if it is one of the workspace's. */
function firstTarget({ sessions }: Workspace): string | undefined {
  // If the session in view belongs to another workspace, the first one here is taken. With no
  // sessions at all the result is undefined.
  const viewedId = viewedSessionId(readModel())
  return (sessions.find(({ id }) => id === viewedId) ?? sessions[0])?.id
}

/** Nothing was sent yet. Who sees the session can do that at once, and the others are told. */
function showWhere(workspace: Workspace, { id, name }: Workspace['sessions'][number]): void {
  // A session on screen just gets the keyboard. For one out of sight, the notice offers the way
  // there.
  if (onScreenSessionIds(readModel()).includes(id)) {
    focusSessionInput(id)
    return
  }
  showToast({
    tone: 'done',
    text: `The comment waits in “${name}” until you send it there.`,
    action: { label: 'Show Session', onPress: () => chooseSession(workspace.id, id) },
  })
}
