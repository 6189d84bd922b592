/*
 * Draws a row of chips from one conversation snapshot, with the view's own switches between them.
 * Plan and artifacts are worked out from the turns; the other chips about the session get its
 * agent and meta as they are. The switches keep no state here: they show what the props say and
 * call back when pressed. Model commands and compaction both go out through onSend, but only
 * compaction has its failures reported in this code.
 */
import { Bot } from 'lucide-react'
import { useMemo } from 'react'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { latestTodos } from '../../../../shared/conversation/todos'
import { errorWords } from '../../../../shared/text/error-words'
import { showToast } from '../../ui/notices/toast'
import { artifactLinks } from '../activity/work-words'
import { ArtifactsChip } from '../chips/artifacts-chip'
import { BackgroundChip } from '../chips/background-chip'
import { ContextChip } from '../chips/context-chip'
import { ModeChip } from '../chips/mode-chip'
import { ModelChip } from '../chips/model-chip'
import { PlanChip } from '../chips/plan-chip'
import { StatusChip, StatusSpacer } from '../chips/status-chip'
import type { ChatKeys } from './chat-props'

interface StatusChipsProps {
  snapshot: ConversationSnapshot
  transport: ChatTransport
  /**
   * While this is true, or a prompt is open, the context can't be compacted.
   */
  working: boolean
  touch: boolean
  keys: ChatKeys
  onlyMine: boolean
  onToggleMine(): void
  /** Null when nothing here came from other sessions. */
  hidesAgents: boolean | null
  onToggleAgents(): void
  /**
   * Taken from the model chip's own prop, so that one function fits both that chip and compact
   * below.
   */
  onSend: Parameters<typeof ModelChip>[0]['onCommand']
  onOpenTerminal(): void
}

/** Under the message box: what the session is and does, and which part of it is shown. */
export function StatusChips(props: StatusChipsProps) {
  const { snapshot, transport, working, touch, keys, onlyMine, hidesAgents, onSend } = props
  const { turns, agent, meta, sessionId, prompt } = snapshot
  // Both lists are worked out from the turns again only when that array is another one, not
  // whenever a switch or working changes.
  const todos = useMemo(() => latestTodos(turns), [turns])
  const links = useMemo(() => artifactLinks(turns), [turns])
  // On touch, or when no chord is set, the title stands alone; otherwise the chord follows it in
  // brackets, as in "Show the whole conversation (chord)".
  const withKeys = (title: string, chord: string | undefined) =>
    chord && !touch ? `${title} (${chord})` : title
  // On touch the chip shows only an icon, and these words remain as its label. Null gives "Agents"
  // too, but then the chip isn't drawn.
  const agentsWords = hidesAgents ? 'Agents hidden' : 'Agents'
  return (
    <>
      <PlanChip items={todos} />
      <ArtifactsChip links={links} onOpen={url => transport.openLink(url)} />
      <ModeChip agent={agent} meta={meta} />
      <BackgroundChip meta={meta} transport={transport} sessionId={sessionId} />
      <StatusChip
        aria-pressed={onlyMine}
        title={withKeys(
          onlyMine
            ? 'Show the whole conversation'
            : 'Show only your messages — not answers, nor messages other sessions sent',
          keys.onlyMine,
        )}
        onClick={props.onToggleMine}
      >
        {onlyMine ? 'Only mine' : 'Mine'}
      </StatusChip>
      {hidesAgents !== null && (
        <StatusChip
          aria-pressed={hidesAgents}
          aria-label={agentsWords}
          title={withKeys(
            hidesAgents
              ? 'Show what other sessions sent — in every chat'
              : 'Hide what other sessions sent, and the answers to it — in every chat',
            keys.hideAgents,
          )}
          onClick={props.onToggleAgents}
        >
          {touch ? <Bot size={14} /> : agentsWords}
        </StatusChip>
      )}
      <StatusSpacer />
      <ModelChip
        agent={agent}
        meta={meta}
        working={working}
        onCommand={onSend}
        onOpenTerminal={props.onOpenTerminal}
      />
      <ContextChip
        meta={meta}
        canCompact={!working && prompt === null}
        onCompact={() => void compact(onSend)}
      />
    </>
  )
}

/** No message box shows what became of it. */
async function compact(send: StatusChipsProps['onSend']): Promise<void> {
  const failed = (text: string) => showToast({ tone: 'failed', text })
  // Sending can fail in two ways, and both end in a toast: an answer with the status "rejected",
  // or a promise that rejects. The caller discards the promise of compact, so without the catch
  // the second would be an unhandled rejection.
  try {
    // The await has to stay inside the try, or a later failure would miss the catch.
    const result = await send('/compact')
    // Any other status passes without a word.
    if (result.status === 'rejected') failed(result.message)
  } catch (error) {
    failed(errorWords(error))
  }
}
