/*
 * Draws the parts of a message in their order, each by its kind, with two exceptions: pictures are
 * gathered into a strip above, and skill names into a row of chips below. UserParts picks the
 * bubble that `beside` goes to, and UserPart chooses the drawing for one part. Texts that match
 * INTERRUPTED_TEXT become a stop mark instead of a bubble.
 */
import { Book, Layers, OctagonX, SquareTerminal, TriangleAlert } from 'lucide-react'
import { type ReactElement, type ReactNode, useMemo } from 'react'
import {
  INTERRUPTED_TEXT,
  type NoticePart,
  type ShellPart,
  type TurnPart,
} from '../../../../shared/conversation/turns'
import { Chip } from '../../ui/marks/labels'
import { Fold } from '../activity/fold'
import { FoldsIn } from '../activity/kept-folds'
import { TaskResultCard } from '../activity/task-results'
import { inOrder } from '../markdown/in-order'
import { Markdown } from '../markdown/markdown'
import { ChatImageStrip } from '../pictures/picture-strip'
import styles from './turns.module.css'
import { UserText } from './user-text'

interface UserPartsProps {
  parts: readonly TurnPart[]
  /** The conversation ends with it. */
  last: boolean
  /** Stands beside the first bubble. */
  beside: ReactNode
}

/** What reached the agent from outside: a person's words, and much that programs put between them. */
export function UserParts({ parts, last, beside }: UserPartsProps) {
  // The strip gets the same array again as long as the parts haven't changed.
  const images = useMemo(() => parts.filter(part => part.kind === 'image'), [parts])
  const skills = parts.flatMap(part => (part.kind === 'skill' ? part.skill.name : []))
  // For a picture, an interrupt marker and a text, this is 2. Without a bubble it is -1, which no
  // index matches, so `beside` isn't drawn at all.
  const firstBubble = parts.findIndex(part => part.kind === 'text' && !INTERRUPTED_TEXT.test(part.text))
  return (
    <>
      <ChatImageStrip images={images} label="Pictures in this message" />
      {inOrder(parts, (part, index) => (
        <FoldsIn part={index}>
          <UserPart part={part} last={last} beside={index === firstBubble && beside} />
        </FoldsIn>
      ))}
      {skills.length > 0 && (
        <div className={styles.skills}>
          {inOrder(skills, name => (
            <Chip icon={<Book size={12} />}>{name}</Chip>
          ))}
        </div>
      )}
    </>
  )
}

interface UserPartProps {
  part: TurnPart
  last: boolean
  beside: ReactNode
}

/**
 * `last` matters only to notices and `beside` only to text bubbles.
 */
function UserPart({ part, last, beside }: UserPartProps): ReactElement | null {
  switch (part.kind) {
    case 'text':
      return INTERRUPTED_TEXT.test(part.text) ? <StopMark /> : <UserText text={part.text}>{beside}</UserText>
    case 'shell':
      return <Shell shell={part} />
    case 'notice':
      return <Notice notice={part} last={last} />
    case 'compact':
      return <CompactNote text={part.text} />
    case 'task_result':
      return (
        <div className={styles.wide}>
          <TaskResultCard tasks={part.tasks} />
        </div>
      )
    // Pictures and skills end here, as UserParts draws them itself; other kinds show nothing.
    default:
      return null
  }
}

const StopMark = () => (
  <span className={styles.stopped}>
    <OctagonX size={14} />
    Stopped
  </span>
)

/**
 * Empty output gets no box, and errors stand apart from the normal output, below it.
 */
const Shell = ({ shell: { command, stdout, stderr } }: { shell: ShellPart }) => (
  <div className={styles.shell}>
    <div>
      <SquareTerminal size={14} />
      <code>{command}</code>
    </div>
    {stdout && <pre>{stdout}</pre>}
    {stderr && <pre data-failed>{stderr}</pre>}
  </div>
)

/** Something stands behind a gap: as Markdown, it would move to the left. */
const HAS_COLUMNS = /\S {3,}\S/

/**
 * Keyed by the whole source, so 'peer:' fits only a sender without a name.
 */
const NOTICE_LABELS: Readonly<Record<string, string>> = {
  error: 'Turn failed',
  'local-command': 'Command output',
  informational: 'Claude Code',
  'peer:': 'From another session',
}

/**
 * The table comes before the prefix: a bare 'peer:' would otherwise read "From " with nothing
 * behind it, while 'peer:build' gives "From build". Other sources are shown as they are.
 */
function noticeSource(source: string | undefined): string {
  if (!source) return 'Notice'
  // Looks at own keys only, so a source such as 'constructor' doesn't find what objects inherit.
  if (Object.hasOwn(NOTICE_LABELS, source)) return NOTICE_LABELS[source]!
  return source.startsWith('peer:') ? `From ${source.slice('peer:'.length)}` : source
}

/**
 * Command output with three or more spaces between words is kept as preformatted text; other
 * notices are Markdown. An error is an alert only in the last turn, so that older ones aren't
 * announced as if they had just happened.
 */
function Notice({ notice: { source, text }, last }: { notice: NoticePart; last: boolean }) {
  // Turned into undefined below when false, because React would write data-failed="false" and a
  // selector for the bare attribute would still match.
  const isError = source === 'error'
  return (
    <div
      className={styles.notice}
      data-failed={isError || undefined}
      role={isError ? (last ? 'alert' : 'note') : undefined}
    >
      {isError && <TriangleAlert size={16} />}
      <div>
        <strong>{noticeSource(source)}</strong>
        {source === 'local-command' && HAS_COLUMNS.test(text) ? (
          <pre>{text}</pre>
        ) : (
          <Markdown className="chat-md-small" text={text} />
        )}
      </div>
    </div>
  )
}

/**
 * The summary is passed as a function, so its Markdown is made only when Fold calls for it.
 */
const CompactNote = ({ text }: { text: string }) => (
  <div className={styles.wide}>
    <Fold
      className={styles.compact}
      head={
        <>
          <Layers size={14} />
          <span>Conversation compacted — earlier turns are summed up here</span>
        </>
      }
    >
      {() => <Markdown className={`chat-md-small ${styles.summary}`} text={text} />}
    </Fold>
  </div>
)
