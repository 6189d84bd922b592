import { useMemo, useState } from 'react'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import { choiceKey, type MenuChoice } from './choices'
import { readUsage } from './command-usage'
import { rankCommands } from './commands'
import { activeTrigger, type Trigger } from './trigger'
import { useCommandList } from './use-command-list'
import { useMentions } from './use-mentions'

export interface OpenComposerMenu {
  trigger: Trigger
  notice: string | null
  choices: readonly MenuChoice[]
  selected: number
  select(index: number): void
}

interface MenuProps {
  transport: ChatTransport
  sessionId: string
  codex: boolean
  text: string
  caret: number
  isClosed: boolean
  /** Also without a trigger. */
  wantsCommands: boolean
}

/** The menu for what is being typed; it is open only when there is something to choose. */
export function useComposerMenu(props: MenuProps) {
  const { transport, sessionId, codex, text, caret, isClosed, wantsCommands } = props
  const found = useMemo(() => activeTrigger(text, caret, codex), [text, caret, codex])
  const trigger = isClosed ? null : found
  const kind = trigger?.kind
  const list = useCommandList(transport, sessionId, {
    isWanted: kind === 'slash' || wantsCommands,
    isSearched: kind === 'slash',
  })
  const mentions = useMentions(transport, sessionId, trigger?.kind === 'file' ? trigger.query : null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the counts stay as they are while a menu is open
  const usage = useMemo(readUsage, [kind])
  const choices = useMemo((): readonly MenuChoice[] => {
    if (trigger?.kind !== 'slash') return []
    return rankCommands(list?.commands ?? [], trigger, usage).map(command => ({ kind: 'command', command }))
  }, [trigger, list, usage])
  const shown = kind === 'file' ? mentions : choices

  // Kept by name: rows that arrive later must not move another one under the selection.
  const [picked, setPicked] = useState({ search: '', key: '', index: 0 })
  const search = `${kind} ${trigger?.query}`
  const isPicked = (choice: MenuChoice | undefined) =>
    choice !== undefined && picked.search === search && choiceKey(choice) === picked.key
  const index = isPicked(shown[picked.index]) ? picked.index : shown.findIndex(isPicked)
  const menu: OpenComposerMenu | null =
    trigger && shown.length > 0
      ? {
          trigger,
          notice: kind === 'slash' ? (list?.notice ?? null) : null,
          choices: shown,
          selected: Math.max(index, 0),
          select: next => setPicked({ search, key: choiceKey(shown[next]!), index: next }),
        }
      : null
  return { menu, commands: list?.commands ?? null }
}
