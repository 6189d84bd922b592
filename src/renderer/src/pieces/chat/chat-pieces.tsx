/*
 * Draws a sheet of message boxes, each put in one state by its props, without an application
 * behind them. A Face joins a Composer to an ExampleTransport of its own: text goes from the box
 * through onSend to transport.send, and lands in the list above the box unless it was rejected.
 * Drafts are written before the Composer first renders, and files are added once it is mounted.
 * Words shows the context menu over some prose, and a comment made there is appended to the draft
 * of the first session in TwoSessions.
 */
import { type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { TodoItem } from '../../../../shared/conversation/todos'
import { setSessionCatalog } from '../../../../shared/organisation/session-catalog'
import { ArtifactsChip } from '../../chat/chips/artifacts-chip'
import { BackgroundChip } from '../../chat/chips/background-chip'
import { ContextChip } from '../../chat/chips/context-chip'
import { ModeChip } from '../../chat/chips/mode-chip'
import { ModelChip } from '../../chat/chips/model-chip'
import { PlanChip } from '../../chat/chips/plan-chip'
import { StatusSpacer } from '../../chat/chips/status-chip'
import { Composer, type ComposerHandle, type ComposerProps } from '../../chat/composer/composer'
import { appendDraft, replaceDraft } from '../../chat/composer/drafts'
import { ChatContextMenu, type ChatMenuTarget } from '../../chat/context-menu/chat-context-menu'
import { chatMenuText } from '../../chat/context-menu/chat-menu-text'
import { Segments } from '../../ui/choices'
import { keepDraftsInPage } from '../../ui/drafts'
import { menuPointOf } from '../../ui/layers/menu-point'
import { Tooltips } from '../../ui/layers/tooltips'
import { Toasts } from '../../ui/notices/toast'
import { Prose } from '../../ui/text'
import styles from './chat-pieces.module.css'
import { ExampleTransport } from './example-transport'

// Runs while the module loads, before any Face renders and writes its draft. The catalogue set
// next holds the id 8c41f2aa, which the draft under "Commands and sessions in the text" links to,
// so the two have to change together.
keepDraftsInPage()
// Messages show the names of sessions that they link.
setSessionCatalog({
  relations: [],
  workspaces: [
    {
      id: 'billing-api',
      name: 'billing-api',
      path: '/home/me/billing-api',
      createdAt: 0,
      sessions: [{ id: '8c41f2aa', name: 'Price rounding', cwd: '/home/me/billing-api', type: 'regular' }],
    },
  ],
})

/** The message box in all its states, to look at and to use. */
export const ChatPieces = () => (
  <div className={styles.sheet}>
    <Face title="Commands and skills" isTall draft="/re" hasSkills={false} />
    <Face title="Sessions, plugins and files" isTall draft="Tell @pay" />
    <TwoSessions />
    <Face
      title="Commands and sessions in the text"
      draft="/review the migration, then tell Price rounding (orvane://session/8c41f2aa) that carts hold cents now."
    />
    <Face
      title="Quick replies"
      preferences={{
        showQuickReplies: true,
        quickReplies: ['continue', 'yes', 'no', 'retry', '/review', 'explain it like a test'],
        quickReplyColors: { yes: 'green', no: 'red', '/review': 'blue', 'explain it like a test': 'purple' },
      }}
    />
    <Face
      title="Files"
      draft="What do these have in common?"
      files={['shot.png', 'gateway.log', 'dump.sql']}
    />
    <Face title="What the agent suggests" suggestion="run the migration on staging" />
    <Face title="The agent works" isTall working />
    <Face title="A question is on screen" promptOptions={[1, 2]} />
    <Face title="Enter starts a line" preferences={{ enterSends: false }} />
    <Face title="On a phone" isTall touch suggestion="run the migration on staging" />
    <Words />
    <Tooltips />
    <Toasts />
  </div>
)

/** Words to click with the right button. */
function Words() {
  // Null while the menu is closed. Closing sets it back to null, which unmounts ChatContextMenu.
  const [target, setTarget] = useState<ChatMenuTarget | null>(null)
  // The few actions the menu gets here. Links really open in a new tab, while the other two just
  // report whether they worked.
  const transport = {
    openLink: (url: string) => void window.open(url, '_blank', 'noopener'),
    // Lets both outcomes be seen: a path such as src/payments/queue.ts resolves to true, one
    // outside src/ to false.
    openPathInEditor: async (_: string, path: string) => path.startsWith('src/'),
    // Resolves to false at every call, so the menu gets the answer for a path that could not be
    // shown.
    revealPath: async () => false,
  }
  // Passes the clicked element and the div that holds the prose to chatMenuText. When no text
  // comes back, the target stays as it was and no menu is opened from here.
  const open = (event: MouseEvent) => {
    const text = chatMenuText(event.target as Element, event.currentTarget)
    // The comment is the text as a Markdown quote followed by an empty line, so what is typed next
    // stands outside the quote: "queue.ts" becomes "> queue.ts", a blank line, then the cursor's
    // place.
    if (text) setTarget({ ...menuPointOf(event), text, comment: `> ${text}\n\n` })
  }
  return (
    <section>
      <h2>Words</h2>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: stands for a chat */}
      <div onContextMenu={open}>
        <Prose>
          <p>
            The last try is in <code>src/payments/queue.ts:48</code>, says{' '}
            <code>www.example.com/refunds</code>.
          </p>
          <pre>
            <code>then: 'failed'</code>
          </pre>
        </Prose>
      </div>
      {target && (
        <ChatContextMenu
          target={target}
          sessionId="any"
          transport={transport}
          onClose={() => setTarget(null)}
          onComment={text => appendDraft(SESSIONS[0]!.value, text)}
        />
      )}
    </section>
  )
}

/**
 * The name serves as label and as session id. Words appends its comments under SESSIONS[0].value,
 * "Price rounding", which is also the id TwoSessions starts with, so they go to that box's draft.
 */
const SESSIONS = ['Price rounding', 'Payment mails'].map(name => ({ value: name, label: name }))

/** One box for two sessions, with what was sent to them. */
function TwoSessions() {
  // Changing this hands another sessionId to the same mounted Face. Its transport and its list of
  // sent messages therefore stay, which is why each entry of the list starts with the session's
  // id.
  const [sessionId, setSessionId] = useState(SESSIONS[0]!.value)
  return (
    <Face
      title="Two sessions"
      isTall
      sessionId={sessionId}
      autoFocus
      above={<Segments label="Session" choices={SESSIONS} value={sessionId} onChange={setSessionId} />}
    />
  )
}

/**
 * Besides its own fields a Face takes any prop of the Composer. Those are spread last over the
 * Composer's defaults, so a given one wins: `working` replaces false, and `preferences` replaces
 * the empty object as a whole.
 */
interface FaceProps extends Partial<ComposerProps> {
  title: string
  isTall?: boolean
  draft?: string
  files?: string[]
  hasSkills?: boolean
  above?: ReactNode
}

/**
 * The title doubles as session id unless props bring a sessionId. Titles must differ from each
 * other, or two boxes would share one draft.
 */
function Face({ title, isTall, draft, files = [], hasSkills = true, above, ...props }: FaceProps) {
  // The initialiser runs at the first render, before the Composer below is rendered, so the draft
  // is already there when the box looks for it. Later renders keep the same transport.
  const [transport] = useState(() => {
    // Written under the title, not under props.sessionId: a Face given both a draft and its own
    // sessionId would not find the draft. An undefined draft leaves what is stored alone.
    if (draft !== undefined) replaceDraft(title, draft)
    // Overwrites the class's default of true on this one instance, so a Face without skills
    // doesn't change what the others list.
    return Object.assign(new ExampleTransport(), { hasSkills })
  })
  // What the transport took, sent or queued, oldest first.
  const [sent, setSent] = useState<string[]>([])
  // Filled by React before effects run, which is what makes the non-null assertion in the effect
  // hold.
  const composer = useRef<ComposerHandle>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, as if they had been dropped
  useEffect(() => {
    // The content is a single byte because ExampleTransport.attachFile goes by the name: shot.png
    // gets attached, gateway.log stays under way, dump.sql is refused. A Face without files passes
    // an empty list.
    composer.current!.addFiles(files.map(name => new File(['x'], name)))
  }, [])
  // Without isTall there is no data-tall attribute and no row of chips. The chips and the box
  // share one transport.
  return (
    <section>
      <h2>{title}</h2>
      <div className={styles.face} data-tall={isTall}>
        {above}
        <ol className={styles.sent}>
          {sent.map(text => (
            <li key={text}>{text}</li>
          ))}
        </ol>
        <Composer
          ref={composer}
          sessionId={title}
          transport={transport as unknown as ChatTransport}
          agentName="Claude"
          codex={false}
          working={false}
          promptOptions={null}
          pendingPick={false}
          isAnswered={false}
          onPick={() => {}}
          onConfirmPick={() => {}}
          onAnswerFirst={() => {}}
          onCancelPick={() => {}}
          onOpenTerminal={() => {}}
          onSend={async (text, options) => {
            // A lost connection throws here, so nothing is listed and the error travels on to the
            // Composer.
            const result = await transport.send(text, options)
            // Added through an updater, as other messages may have arrived during the wait for the
            // transport. Queued messages are listed too, and queuedCount finds them by their text:
            // one entry with "queue this" makes it 1.
            if (result.status !== 'rejected') setSent(all => [...all, `${props.sessionId ?? title}: ${text}`])
            return result
          }}
          onInterrupt={async () => 'The agent is not working.'}
          queuedCount={sent.filter(text => text.includes('queue this')).length}
          preferences={{}}
          autoFocus={false}
          status={isTall && <Status transport={transport} />}
          {...props}
        />
      </div>
    </section>
  )
}

/**
 * The context is 84,120 of 200,000 tokens, about 42 percent. The background counts, one shell and
 * one agent, match the two running tasks of listBackgroundTasks; keep them in step.
 */
const META = {
  model: 'claude-opus-4-5',
  effort: 'high',
  mode: 'accept edits',
  context: { used: 84_120, window: 200_000 },
  background: { shells: 1, agents: 1 },
}

/**
 * Covers a finished, a running and a waiting item. The running one also has `active`, its wording
 * while under way.
 */
const PLAN: TodoItem[] = [
  { label: 'Write a test that fails', status: 'completed' },
  { label: 'Give refunds the key of their order', status: 'completed' },
  { label: 'Mend the test gateway', active: 'Mending the test gateway', status: 'in_progress' },
  { label: 'Give old refunds a key', status: 'pending' },
]

/**
 * The chips below the box. What they send goes straight to the transport, past the onSend of Face,
 * so a /compact from here doesn't appear in the list of sent messages.
 */
const Status = ({ transport }: { transport: ExampleTransport }) => (
  <>
    <PlanChip items={PLAN} />
    <ArtifactsChip
      links={[{ url: 'https://example.com/', title: 'How refunds work' }]}
      onOpen={transport.openLink}
    />
    <ModeChip agent="claude" meta={META} />
    <BackgroundChip meta={META} transport={transport} sessionId="any" />
    <StatusSpacer />
    <ModelChip
      agent="claude"
      meta={META}
      working={false}
      onCommand={text => transport.send(text)}
      onOpenTerminal={() => {}}
    />
    <ContextChip meta={META} canCompact onCompact={() => transport.send('/compact')} />
  </>
)
