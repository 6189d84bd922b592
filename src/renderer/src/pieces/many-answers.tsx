/*
 * Puts drawAnswers on the global object, so that a script outside can fill the page with Markdown.
 * Texts are made from one answer, kept between calls and drawn under a single root.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import type { ChatTransport } from '../../../shared/conversation/chat-transport'
import { withoutMention } from '../../../shared/text/file-paths'
import { type ChatActions, ChatActionsContext } from '../chat/markdown/chat-actions'
import { Markdown } from '../chat/markdown/markdown'
import '../design/base.css'
import answer from './answer.md?raw'

/** A page that benchmarks load: `drawAnswers` shows so many answers below each other, all different. */
declare global {
  function drawAnswers(count: number): void
}

/** Paragraphs, a list and some code; every fourth has a table. */
const [withTable = ''] = answer.split('\n# ')
/**
 * The lazy match ends before the next second-level heading, so that section alone goes.
 */
const usual = withTable.replace(/## What the customer sees.*?(?=\n## )/s, '')
const texts: string[] = []

const actions: ChatActions = {
  sessionId: 'any',
  transport: {} as ChatTransport,
  openGallery() {},
  openPath() {},
  openTitle: target => `Open ${target}`,
  fileOf: withoutMention,
  canOpenPaths: true,
  openSessionLink() {},
}

const root = createRoot(document.getElementById('root')!)

globalThis.drawAnswers = count => {
  while (texts.length < count) {
    const { length } = texts
    // The index replaces each 6, since the texts serve as React keys and must differ.
    texts.push((length % 4 === 0 ? withTable : usual).replaceAll('6', String(length)))
  }
  // Commits before drawAnswers returns, so a caller can time the call.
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
