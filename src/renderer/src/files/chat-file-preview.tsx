/*
 * Decides where a file named in a chat opens, and draws the preview when it opens here. The effect
 * registers one opener with the chat transport. That opener sends the file outside, has it placed
 * beside the session, or stores it as the target, and a stored target is what makes FilePreview
 * appear. Following a link replaces the target without a line.
 */
import { useEffect, useState } from 'react'
import type { OpenMode } from '../../../shared/conversation/chat-transport'
import { BROWSER_PAGE_EXTENSIONS, fileExtension, SYSTEM_TYPES } from '../../../shared/text/file-paths'
import { useWindow } from '../model/model'
import { placeBeside } from '../model/split/doc-panes'
import { docSideBlockedReason } from '../model/split/split-rules'
import { openFileInEditor } from '../open-outside'
import { chatFolder, openChatFileOutside, setChatFileOpener } from '../session-chat/desktop-transport'
import { laterPart } from '../ui/later-part'

const FilePreview = laterPart(() => import('./preview/file-preview'), 'FilePreview')

interface Target {
  path: string
  line?: number
  sessionId: string
}

/**
 * For `/notes.md` the slice is empty, so the root stands in.
 */
const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/')) || '/'

/** Shows the files that are named in chats. */
export function ChatFilePreview() {
  const [target, setTarget] = useState<Target | null>(null)
  // Only an explicit false sends files outside; a missing setting keeps them here.
  const staysInside = useWindow(({ settings }) => settings.chat?.openFilesInApp !== false)
  const blocked = useWindow(({ splitLayout }) => docSideBlockedReason(splitLayout?.sessionIds ?? []))
  useEffect(() => {
    setChatFileOpener((path, line, sessionId, mode?: OpenMode) => {
      const extension = fileExtension(path)
      if (!staysInside || SYSTEM_TYPES.has(extension) || mode === 'outside') {
        return openChatFileOutside(path, sessionId)
      }
      // placeBeside comes last because it acts: it runs only for a page that was asked for beside,
      // and when it answers false the preview takes the file.
      const isBeside =
        mode === 'beside' &&
        BROWSER_PAGE_EXTENSIONS.has(extension) &&
        placeBeside({ path, line, source: line !== undefined, sessionId })
      if (!isBeside) setTarget({ path, line, sessionId })
    })
    // The opener holds the staysInside of its render, so a changed setting needs a new one.
    return () => setChatFileOpener(null)
  }, [staysInside])
  if (!target) return null

  const { path, line, sessionId } = target
  const close = () => setTarget(null)
  return (
    <FilePreview
      filePath={path}
      line={line}
      renderMarkdown
      sideBySideBlocked={blocked}
      onClose={close}
      onOpenInEditor={() => {
        void openFileInEditor({ path, line }, chatFolder(sessionId) ?? folderOf(path))
        close()
      }}
      onOpenInBrowser={() => openChatFileOutside(path, sessionId)}
      onSideBySide={source => placeBeside({ path, line, source, sessionId }) && close()}
      onNavigate={next => setTarget({ path: next, sessionId })}
    />
  )
}
