/*
 * Offers a menu of commands while the caret in a memo stands in something that may name one. Text
 * and caret give a trigger, the trigger ranks the known commands, and the chosen one goes back to
 * the owner of the text through `onInsert`. The text box keeps the keyboard: it offers its keys to
 * `takeKey` and points to the selected option by the returned attributes. A dismissal is tied to
 * the text and a picked row to the search it was made in, so both lapse by themselves when these
 * change.
 */
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from 'react'
import type { ChatCommand } from '../../../shared/conversation/chat-command'
import { prefixOf, rankCommands } from '../chat/menus/commands'
import { optionId } from '../chat/menus/composer-menu'
import { activeTrigger, type SlashTrigger } from '../chat/menus/trigger'
import { useCommandList } from '../chat/menus/use-command-list'
import styles from './memo.module.css'

/** Writes the command in place of what was typed of it, from the trigger to the caret. */
function insertMemoCommand(text: string, trigger: SlashTrigger, caret: number, command: ChatCommand) {
  // For the text `see /fo now` with a trigger that starts at 4, the caret at 7 and a command `foo`
  // with the prefix `/`, the start becomes `see /foo ` and the caret lands at 9. The text behind
  // the old caret follows unchanged, its own leading space included.
  const start = `${text.slice(0, trigger.start)}${prefixOf(command)}${command.name} `
  return { text: start + text.slice(caret), caret: start.length }
}

/**
 * Stands outside the hook so that each render passes the same object.
 */
const transport = { listCommands: (sessionId: string) => window.api.listChatCommands(sessionId) }

function slashTrigger(text: string, caret: number, codex: boolean): SlashTrigger | null {
  const trigger = activeTrigger(text, caret, codex)
  return trigger?.kind === 'slash' ? trigger : null
}

interface MemoCommandsProps {
  sessionId: string
  text: string
  caret: number
  onInsert(text: string, caret: number): void
}

/** The commands and skills of the session's agent, for prompts that are drafted in its memo. */
export function useMemoCommands({ sessionId, text, caret, onInsert }: MemoCommandsProps) {
  // Which way to read the text depends on the commands, and those may not be there yet. A trigger
  // in either reading is therefore enough to ask for the list.
  const mayNameCommand = slashTrigger(text, caret, false) !== null || slashTrigger(text, caret, true) !== null
  const list = useCommandList(transport, sessionId, { isWanted: mayNameCommand, isSearched: mayNameCommand })
  const [dismissed, setDismissed] = useState<string | null>(null)
  const { trigger, commands } = useMemo(() => {
    const known = list?.commands ?? []
    const codex = known.some(command => command.trigger === '$')
    // Escape holds for exactly this text: moving the caret keeps the menu closed, while typing one
    // more letter lets it open again.
    const trigger = dismissed === text ? null : slashTrigger(text, caret, codex)
    return { trigger, commands: trigger ? rankCommands(known, trigger) : [] }
  }, [list, text, caret, dismissed])

  const search = `${trigger?.start} ${trigger?.query}`
  const [picked, setPicked] = useState({ search, index: 0 })
  // A new search starts at the first row. Within the same search the list can still get shorter,
  // so a picked 5 becomes 2 when 3 commands are left. Without commands this can be -1, which isn't
  // used, as there is no menu then and `takeKey` stops early.
  const selected = picked.search === search ? Math.min(picked.index, commands.length - 1) : 0
  const insert = (command: ChatCommand) => {
    const inserted = insertMemoCommand(text, trigger!, caret, command)
    onInsert(inserted.text, inserted.caret)
  }

  /** Answers whether the key was for the menu. */
  const takeKey = ({ key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean => {
    // Keys with a modifier stay with the text box, so Shift with Enter doesn't choose a command.
    if (commands.length === 0 || shiftKey || altKey || ctrlKey || metaKey) return false
    const step = { ArrowUp: -1, ArrowDown: 1 }[key]
    // Adding the length makes the steps wrap at both ends: of 4 rows, up from 0 gives (0 - 1 + 4)
    // % 4 = 3, and down from 3 gives 0.
    if (step) setPicked({ search, index: (selected + step + commands.length) % commands.length })
    else if (key === 'Escape') setDismissed(text)
    else if (key === 'Enter' || key === 'Tab') insert(commands[selected]!)
    else return false
    return true
  }
  const menuId = useId()
  const menu = commands.length > 0 && (
    <MemoCommandMenu id={menuId} commands={commands} selected={selected} onChoose={insert} />
  )
  /** Has the text box say what is chosen. */
  const attributes = menu && { 'aria-controls': menuId, 'aria-activedescendant': optionId(menuId, selected) }
  return { menu, attributes, takeKey }
}

interface MemoCommandMenuProps {
  id: string
  commands: readonly ChatCommand[]
  selected: number
  onChoose(command: ChatCommand): void
}

function MemoCommandMenu({ id, commands, selected, onChoose }: MemoCommandMenuProps) {
  const list = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: also when other rows take their places
  useEffect(() => {
    // The keyboard never enters the list, so the browser doesn't scroll to the selected row by
    // itself. `nearest` moves nothing while the row is already in sight.
    list.current!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [selected, commands])
  return (
    <div ref={list} id={id} className={styles.commands} role="listbox" aria-label="Commands">
      {commands.map((command, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the text box hears the keys
        <div
          key={`${command.source} ${prefixOf(command)}${command.name}`}
          id={optionId(id, index)}
          className={styles.command}
          role="option"
          tabIndex={-1}
          aria-selected={index === selected}
          onMouseDown={event => event.preventDefault()}
          onClick={() => onChoose(command)}
        >
          <span>{prefixOf(command) + command.name}</span>
          {command.description && <span className={`truncate ${styles.about}`}>{command.description}</span>}
        </div>
      ))}
    </div>
  )
}
