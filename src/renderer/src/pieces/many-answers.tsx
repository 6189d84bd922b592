import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { type ChatActions, ChatActionsContext } from '../chat/markdown/chat-actions'
import { Markdown } from '../chat/markdown/markdown'
import '../design/base.css'
import answer from './answer.md?raw'

/** A page that benchmarks load: `drawAnswers` shows so many answers below each other, all different. */
declare global {
  function drawAnswers(count: number): void
}

const [usual = ''] = answer.split('\n# ')
const texts: string[] = []

const actions: ChatActions = {
  openPath() {},
  openTitle: target => `Open ${target}`,
  canOpenPaths: true,
  openSessionLink() {},
}

const root = createRoot(document.getElementById('root')!)

globalThis.drawAnswers = count => {
  while (texts.length < count) texts.push(usual.replaceAll('6', String(texts.length)))
  flushSync(() =>
    root.render(
      <ChatActionsContext value={actions}>
        {texts.map(text => (
          <Markdown key={text} text={text} />
        ))}
      </ChatActionsContext>,
    ),
  )
}
