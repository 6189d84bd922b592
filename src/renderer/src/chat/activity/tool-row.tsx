/*
 * Draws a tool call as one line that unfolds to its input and output, and a plan as a fold with
 * its items. The input is parsed once in the row and handed down, where it decides whether a diff
 * or the raw input is shown. An output that was cut can be fetched through the chat's actions; the
 * fetched text lives in the opened detail and is gone once that is folded. Open or closed goes
 * through `useKeptFold`, so a row relies on a `FoldsIn` around it to be remembered.
 */
import {
  ArrowUpRight,
  Ban,
  Book,
  CircleAlert,
  CircleStop,
  FileText,
  ListChecks,
  Pencil,
  SquareTerminal,
  Wrench,
} from 'lucide-react'
import { type MouseEvent, memo, useMemo, useState } from 'react'
import { type TodoItem, todoProgress, todoSnapshot, todoText } from '../../../../shared/conversation/todos'
import { readToolInput, toolFile } from '../../../../shared/conversation/tool-input'
import type { ToolPart } from '../../../../shared/conversation/turns'
import { categorize } from '../../../../shared/conversation/work'
import { IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { Spinner } from '../../ui/measures'
import { TodoList } from '../chips/todo-list'
import { useIsShown } from '../is-shown'
import { useChatActions } from '../markdown/chat-actions'
import { FilePathText, openModeOf } from '../markdown/links'
import { ChatImageStrip } from '../pictures/picture-strip'
import { TextButton } from '../text-button'
import { toolChanges } from './changes'
import { DiffView } from './diff-view'
import { Fold } from './fold'
import { useKeptFold } from './kept-folds'
import styles from './work.module.css'

const CATEGORY_ICONS = { edit: Pencil, read: FileText, command: SquareTerminal, other: Wrench }

/** One call of a tool, with what went in and came out. */
export const ToolRow = memo(function ToolRow({ tool }: { tool: ToolPart }) {
  const [isOpen, toggle] = useKeptFold()
  // Memoized so that the object stays the same between renders; otherwise the diff in
  // `ToolDetail`, which depends on it, would be worked out each time.
  const input = useMemo(() => readToolInput(tool), [tool])
  const Icon = tool.skill ? Book : CATEGORY_ICONS[categorize(tool.name)]
  // Null means no button to open a file. Otherwise it is also compared with the summary, to style
  // that as a path when the two are equal.
  const file = toolFile(tool.name, input)
  return (
    <>
      <div className={styles.row}>
        <button type="button" className={styles.tool} aria-expanded={isOpen} onClick={toggle}>
          {tool.state === 'pending' ? <Spinner label="Running" /> : <Icon size={14} />}
          <span>{tool.name}</span>
          {tool.summary !== '' && tool.summary !== tool.name && (
            <code className={classes('truncate', tool.summary === file && styles.path)}>
              <bdi>{tool.summary}</bdi>
            </code>
          )}
          {tool.refused ? (
            <Ban size={14} role="img" aria-label="Refused" />
          ) : tool.stopped ? (
            <CircleStop size={14} role="img" aria-label="Stopped" />
          ) : (
            tool.error && <CircleAlert size={14} className={styles.failed} role="img" aria-label="Failed" />
          )}
        </button>
        {file !== null && <OpenFile path={file} />}
      </div>
      {isOpen && <ToolDetail tool={tool} input={input} />}
    </>
  )
})

function OpenFile({ path }: { path: string }) {
  const actions = useChatActions()
  // Without actions, or where paths can't be opened, the row has no button at all.
  if (!actions?.canOpenPaths) return null
  const open = (event: MouseEvent) => actions.openPath(path, openModeOf(event))
  return (
    <IconButton
      size="small"
      className={styles.open}
      title={actions.openTitle(path)}
      aria-label={`Open ${path}`}
      onClick={open}
    >
      <ArrowUpRight size={14} />
    </IconButton>
  )
}

interface ToolDetailProps {
  tool: ToolPart
  input: Record<string, unknown>
}

function ToolDetail({ tool, input }: ToolDetailProps) {
  // Null and an empty list both lead to the raw input, so an edit from an empty text to an empty
  // text shows its JSON.
  const changes = useMemo(() => toolChanges(tool, input), [tool, input])
  const whole = useWholeOutput(tool)
  // Null means not fetched yet, while an empty string is a whole output and must replace the cut
  // one, which `||` would not do.
  const output = whole.text ?? tool.output
  return (
    <div className={styles.detail}>
      {changes && changes.length > 0 ? (
        <DiffView lines={changes} />
      ) : (
        tool.input !== '' && tool.input !== '{}' && <pre className={styles.output}>{tool.input}</pre>
      )}
      {output !== '' && (
        <pre
          className={classes(styles.output, tool.error && !tool.refused && !tool.stopped && styles.isError)}
        >
          <FilePathText text={output} />
        </pre>
      )}
      {tool.output_size !== undefined && whole.text === null && (
        <p className={styles.cut}>
          Output cut — {tool.output_size.toLocaleString()} characters in all.{' '}
          {whole.read && (
            <TextButton disabled={whole.isReading} onClick={whole.read}>
              {whole.isReading ? 'Reading…' : 'Show all'}
            </TextButton>
          )}
        </p>
      )}
      {tool.images && <ChatImageStrip images={tool.images} label="Pictures from this tool" />}
    </div>
  )
}

const UNREADABLE = 'The whole output could not be read from the conversation file.'

/** Fetches what was cut off; without `read` there is no way to it. */
function useWholeOutput({ output_ref, call_id }: ToolPart) {
  const actions = useChatActions()
  const [text, setText] = useState<string | null>(null)
  const [isReading, setIsReading] = useState(false)
  const isShown = useIsShown()
  // The id of the call serves when the output has no reference of its own.
  const ref = output_ref ?? call_id
  // Stands after the hooks, which must run in the same order on each render. Leaving `read` out is
  // what hides the button.
  if (!actions || ref === undefined) return { text, isReading }
  const read = async () => {
    setIsReading(true)
    // A failure is logged and turned into null, which becomes the `UNREADABLE` text below.
    const whole = await actions.transport.getToolOutput(actions.sessionId, ref).catch(error => {
      console.warn('[chat] The output of a tool could not be read:', error)
      return null
    })
    // Looked up after the wait, since the row may have gone meanwhile; then no state is set.
    if (!isShown.current) return
    // Whatever the text, the message of a failure included, it takes the place of the cut output
    // and removes the notice with its button.
    setText(whole ?? UNREADABLE)
    setIsReading(false)
  }
  return { text, isReading, read }
}

/** A plan that the agent wrote down. What can't be read as one is shown as any other call. */
export const TodoRow = memo(function TodoRow({ tool }: { tool: ToolPart }) {
  const items = useMemo(() => todoSnapshot(tool), [tool])
  return items ? <Plan items={items} /> : <ToolRow tool={tool} />
})

function Plan({ items }: { items: readonly TodoItem[] }) {
  // With two of five items done, the head reads "2/5 done", followed by the text of the current
  // item if there is one.
  const { done, total, current } = todoProgress(items)
  return (
    <Fold
      icon={<ListChecks size={14} />}
      head={
        <>
          <span>Plan</span>
          <span className={`truncate ${styles.about}`}>
            {done}/{total} done{current && ` · ${todoText(current)}`}
          </span>
        </>
      }
    >
      {() => (
        <div className={styles.detail}>
          <TodoList items={items} />
        </div>
      )}
    </Fold>
  )
}
