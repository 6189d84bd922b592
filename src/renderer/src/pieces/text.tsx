/*
 * Draws one Markdown answer into the root element, outside any session. The actions object reaches
 * the Markdown through a context, and what the reader clicks there ends in a toast.
 */
import { createRoot } from 'react-dom/client'
import type { ChatTransport } from '../../../shared/conversation/chat-transport'
import { withoutMention } from '../../../shared/text/file-paths'
import { type ChatActions, ChatActionsContext } from '../chat/markdown/chat-actions'
import { Markdown } from '../chat/markdown/markdown'
import { Tooltips } from '../ui/layers/tooltips'
import { showToast, Toasts } from '../ui/notices/toast'
import '../design/base.css'
import answer from './answer.md?raw'
import styles from './pieces.module.css'

/** A long answer of an agent, with all that one can hold. Links say what they would open. */

const say = (text: string) => showToast({ tone: 'info', text })

const actions: ChatActions = {
  sessionId: 'any',
  transport: {} as ChatTransport,
  openGallery() {},
  openPath: (target, mode) => say(`${target}, ${mode}`),
  openTitle: target => `Open ${target}`,
  fileOf: withoutMention,
  canOpenPaths: true,
  openSessionLink: say,
}

createRoot(document.getElementById('root')!).render(
  <ChatActionsContext value={actions}>
    <div className={styles.answer}>
      <Markdown text={answer} />
    </div>
    <Toasts />
    <Tooltips />
  </ChatActionsContext>,
)
