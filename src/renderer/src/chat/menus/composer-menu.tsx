/*
 * Draws the open menu as a list box with one option per choice. The state lives outside: the menu
 * object brings the choices and the selected index, pointer movement reports back through select,
 * and a click through onChoose. Headings are not part of the choices; they are worked out from
 * each row and the one before it, so they depend on the order in which the choices arrive.
 */
import { File, Puzzle, SquareTerminal } from 'lucide-react'
import { Fragment, type ReactNode, useEffect, useRef } from 'react'
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import { Spinner } from '../../ui/measures'
import { choiceKey, type MenuChoice } from './choices'
import { prefixOf } from './commands'
import styles from './composer-menu.module.css'
import type { OpenComposerMenu } from './use-composer-menu'

interface ComposerMenuProps {
  id: string
  menu: OpenComposerMenu
  onChoose(choice: MenuChoice): void
}

/**
 * Built from the menu's id and the row's index, so that other code can name a row's element
 * without a reference to it.
 */
export const optionId = (menuId: string, index: number) => `${menuId}-${index}`

/** What can stand at the caret, over the box. The box keeps the keyboard and moves the selection. */
export function ComposerMenu({ id, menu, onChoose }: ComposerMenuProps) {
  const { trigger, notice, choices, selected, select } = menu
  const list = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: also when other rows take their places
  useEffect(() => {
    // "nearest" scrolls no further than needed and leaves a visible row where it is. With no row
    // selected, nothing happens.
    list.current!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [selected, choices])
  // Preventing the default of a mouse press keeps the focus in the message box while a row is
  // clicked. Pointer movement calls select only when it reaches a row that is not selected yet.
  return (
    <div
      ref={list}
      id={id}
      className={styles.menu}
      role="listbox"
      aria-label={trigger.kind === 'slash' ? 'Commands' : 'Sessions, plugins and files'}
      onMouseDown={event => event.preventDefault()}
    >
      {notice && (
        <div className={styles.note}>
          <Spinner label="" />
          {notice}
        </div>
      )}
      {choices.map((choice, index) => {
        // For the first row the index is -1, which gives undefined: no row before it.
        const heading = headingOver(choice, choices[index - 1])
        return (
          <Fragment key={choiceKey(choice)}>
            {heading && <div className={styles.heading}>{heading}</div>}
            {/* biome-ignore lint/a11y/useKeyWithClickEvents: the box hears the keys */}
            <div
              id={optionId(id, index)}
              className={styles.row}
              role="option"
              tabIndex={-1}
              aria-selected={index === selected}
              onPointerMove={() => index !== selected && select(index)}
              onClick={() => onChoose(choice)}
            >
              <RowContents choice={choice} />
            </div>
          </Fragment>
        )
      })}
    </div>
  )
}

/** A list of nothing but files needs none. */
function headingOver(choice: MenuChoice, before: MenuChoice | undefined): string | null {
  // Sessions get their heading just at the top of the list, so they have to come first to have
  // one.
  if (choice.kind === 'session') return before ? null : 'Sessions'
  // After a session, the first of two files gets the heading; the second follows a file and gets
  // none.
  if (choice.kind === 'file') return before && before.kind !== 'file' ? 'Files' : null
  if (choice.kind === 'command') return null
  // Rows are compared by plugin, not by group: two neighbouring groups of one plugin share the
  // first one's title.
  const isFirst = before?.kind !== 'plugin' || before.group.pluginId !== choice.group.pluginId
  return isFirst ? choice.group.title : null
}

const RELATIONS = { below: 'Below', beside: 'Beside', above: 'Above', also: 'Related' }

function RowContents({ choice }: { choice: MenuChoice }) {
  if (choice.kind === 'command') return <CommandRow command={choice.command} />
  if (choice.kind === 'session') {
    const { name, workspace, relation } = choice.session
    return (
      <Mention icon={<SquareTerminal size={14} />} about={workspace} end={relation && RELATIONS[relation]}>
        {name}
      </Mention>
    )
  }
  if (choice.kind === 'plugin') {
    return (
      <Mention icon={<Puzzle size={14} />} about={choice.item.detail}>
        {choice.item.label}
      </Mention>
    )
  }
  return <Mention icon={<File size={14} />}>{choice.path}</Mention>
}

interface MentionProps {
  icon: ReactNode
  about?: string
  end?: string
  children: string
}

/**
 * An empty or absent detail or end leaves no element behind.
 */
const Mention = ({ icon, about, end, children }: MentionProps) => (
  <>
    {icon}
    <span className="truncate">{children}</span>
    {about && <span className={`truncate ${styles.about}`}>{about}</span>}
    {end && <span className={styles.end}>{end}</span>}
  </>
)

const SOURCES = { builtin: 'built-in', skill: 'skill', command: 'command', project: 'project', notice: '' }

/**
 * A command that always needs the terminal says so in place of its source.
 */
function CommandRow({ command }: { command: ChatCommand }) {
  const { name, description, source, terminal } = command
  return (
    <>
      <span className={styles.command}>
        {prefixOf(command)}
        {name}
      </span>
      <span className={`truncate ${styles.about}`}>{description}</span>
      <span className={styles.end}>{terminal === 'always' ? 'terminal' : SOURCES[source]}</span>
    </>
  )
}
