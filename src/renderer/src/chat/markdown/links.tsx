import type { KeyboardEvent, MouseEvent, ReactElement, ReactNode } from 'react'
import type { OpenMode } from '../../../../shared/conversation/chat-transport'
import { SESSION_LINK_PROTOCOL, splitSessionLinks } from '../../../../shared/organisation/session-links'
import { FILE_LINK_COUNT, FILE_LINK_LIMIT, splitFilePaths } from '../../../../shared/text/file-paths'
import { classes } from '../../ui/classes'
import { isMac } from '../../ui/mac'
import { type ChatActions, useChatActions } from './chat-actions'
import { inOrder } from './in-order'

interface ChatLinkProps {
  className?: string
  title: string
  onOpen(mode: OpenMode): void
  children: ReactNode
}

/** A link that acts in the application. It is part of the text, so it can be selected and wraps with its line. */
export function ChatLink({ className, title, onOpen, children }: ChatLinkProps) {
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    onOpen(openModeOf(event))
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button is one box and doesn't wrap with the text
    <span
      role="button"
      tabIndex={0}
      className={classes('chat-link', className)}
      title={title}
      onClick={event => !endsSelection() && onOpen(openModeOf(event))}
      onKeyDown={press}
    >
      {children}
    </span>
  )
}

export function openModeOf({ metaKey, ctrlKey, altKey }: MouseEvent | KeyboardEvent): OpenMode {
  if (isMac ? metaKey : ctrlKey) return 'outside'
  return altKey ? 'beside' : 'preview'
}

/** Whoever drags over a link to copy its words doesn't want it opened. */
function endsSelection(): boolean {
  const selection = getSelection()
  return selection !== null && !selection.isCollapsed && selection.toString().trim() !== ''
}

interface FilePathLinkProps {
  path: string
  isCode?: boolean
  title?: string
  onOpen(path: string, mode: OpenMode): void
}

export const FilePathLink = ({ path, isCode, title = `Open ${path}`, onOpen }: FilePathLinkProps) => (
  <ChatLink className={linkClass(isCode)} title={title} onOpen={mode => onOpen(path, mode)}>
    {isCode ? <code>{path}</code> : path}
  </ChatLink>
)

interface SessionLinkButtonProps {
  uri: string
  isCode?: boolean
  onOpen(uri: string): void
}

export const SessionLinkButton = ({ uri, isCode, onOpen }: SessionLinkButtonProps) => (
  <ChatLink className={linkClass(isCode)} title="Show this session" onOpen={() => onOpen(uri)}>
    {isCode ? <code>{uri}</code> : uri}
  </ChatLink>
)

const linkClass = (isCode?: boolean) => classes('chat-file-link', isCode && 'is-code')

interface WebLinkProps {
  href: string
  className?: string
  children: ReactNode
}

/** The desktop hands new windows to the person's own browser; a phone opens a tab. */
export const WebLink = ({ href, className, children }: WebLinkProps) => (
  <a
    href={href}
    className={className}
    target="_blank"
    rel="noopener noreferrer"
    draggable={false}
    onClick={event => endsSelection() && event.preventDefault()}
  >
    {children}
  </a>
)

/** Running text whose session links and file paths can be pressed. */
export function LinkedText({ text }: { text: string }) {
  const actions = useChatActions()
  const openSessionLink = actions?.openSessionLink
  if (!openSessionLink || !text.includes(SESSION_LINK_PROTOCOL)) return withPathLinks(text, actions)
  return inOrder(splitSessionLinks(text), piece =>
    typeof piece === 'string' ? (
      <FilePathText text={piece} />
    ) : (
      <SessionLinkButton uri={piece.sessionLink} onOpen={openSessionLink} />
    ),
  )
}

export const FilePathText = ({ text }: { text: string }) => withPathLinks(text, useChatActions())

const OPTION = /(?<!\S)(--?[A-Za-z][\w-]{0,30})(?![\w-])/

/** Words in which no option of a command is torn apart: browsers begin new lines behind its hyphens. */
export function withWholeOptions(text: string): ReactElement | string {
  const pieces = text.split(OPTION)
  if (pieces.length === 1) return text
  return (
    <>
      {inOrder(pieces, (piece, place) => (place % 2 ? <span className="chat-option">{piece}</span> : piece))}
    </>
  )
}

function withPathLinks(text: string, actions: ChatActions | null) {
  if (text.length > FILE_LINK_LIMIT) return text
  if (!actions?.canOpenPaths) return withWholeOptions(text)
  const pieces = splitFilePaths(text)
  if (pieces.filter(piece => typeof piece === 'object').length > FILE_LINK_COUNT) return text
  return inOrder(pieces, piece => {
    if (typeof piece === 'string') return withWholeOptions(piece)
    const path = actions.fileOf(piece.path)
    return (
      <>
        {path !== piece.path && '@'}
        <FilePathLink path={path} title={actions.openTitle(path)} onOpen={actions.openPath} />
      </>
    )
  })
}
