import { createRoot } from 'react-dom/client'
import { ChatView } from '../../chat/view/chat-view'
import '../../design/base.css'
import { exampleConversation } from './example-conversation'
import { manyTurns } from './scenes'

/** A page that benchmarks load: `showTurns` makes the conversation so long, with much work in it. */
declare global {
  function showTurns(count: number): void
}

const MOST = 3000

const turns = manyTurns(MOST)
const conversation = exampleConversation({})

globalThis.showTurns = count => conversation.change({ turns: turns.slice(0, count) })

createRoot(document.getElementById('root')!).render(
  <ChatView
    sessionId="long"
    transport={conversation}
    turnPage={MOST}
    fontSize={14}
    onOpenTerminal={() => {}}
  />,
)
