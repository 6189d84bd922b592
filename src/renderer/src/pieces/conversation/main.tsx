import { createRoot } from 'react-dom/client'
import { ChatView } from '../../chat/view/chat-view'
import { Tooltips } from '../../ui/layers/tooltips'
import { HandoffNoticeToast } from '../../ui/notices/handoff-notice'
import { showToast, Toasts } from '../../ui/notices/toast'
import '../../design/base.css'
import { type ExampleConversation, exampleConversation } from './example-conversation'
import { ago } from './example-turns'
import { SCENES } from './scenes'

/**
 * A whole chat over an example conversation: `conversation.html?work` shows the scene of that name, `&touch` shows it as on
 * a phone, and `&thread` what was said in the last twenty minutes, as a thread. Tests lead the conversation from outside.
 */
declare global {
  var conversation: ExampleConversation
}

const options = new URLSearchParams(location.search)
const [scene = 'work'] = options.keys()
const preferences = Object.fromEntries(
  [...options].filter(([, value]) => value !== '').map(([key, value]) => [key, value === 'true']),
)
globalThis.conversation = exampleConversation(SCENES[scene]!())

createRoot(document.getElementById('root')!).render(
  <>
    <ChatView
      sessionId={`example-${scene}`}
      transport={conversation}
      onOpenTerminal={command => showToast({ tone: 'info', text: `Terminal ${command ?? ''}` })}
      onSessionLink={uri => showToast({ tone: 'info', text: uri })}
      preferences={preferences}
      touch={options.has('touch')}
      readOnly={options.has('readOnly')}
      forkedAt={options.has('thread') ? Date.parse(ago(20)) : undefined}
      fontSize={options.has('touch') ? 15 : 14}
    />
    <Toasts>
      <HandoffNoticeToast />
    </Toasts>
    <Tooltips />
  </>,
)
