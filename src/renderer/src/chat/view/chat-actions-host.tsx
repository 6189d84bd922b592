/*
 * Gives the chat's parts, through a context, the actions that open files, session links and
 * pictures, and keeps the gallery that is open in the lightbox. The actions are memoised on plain
 * values and steadied callbacks, so a new snapshot with the same folders and host leaves their
 * identity alone and doesn't redraw those who read the context.
 */
import { type ReactNode, useMemo, useState } from 'react'
import { fileLineTarget, resolveChatPath, withoutMention } from '../../../../shared/text/file-paths'
import { isMac } from '../../ui/mac'
import { type ChatActions, ChatActionsContext, type ChatImage } from '../markdown/chat-actions'
import { ImageLightbox } from '../pictures/image-lightbox'
import { useSteady } from '../steady'
import type { ChatViewProps } from './chat-props'
import { chatOpenTitle } from './open-title'
import type { Chat } from './use-chat'

interface ChatActionsHostProps {
  chat: Chat
  view: ChatViewProps
  children: ReactNode
}

interface Gallery {
  images: readonly ChatImage[]
  index: number
  close(): void
}

/** Hands everything in a chat what it needs to open files, links and pictures. It changes seldom: all would be drawn anew. */
export function ChatActionsHost({ chat: { transport, snapshot }, view, children }: ChatActionsHostProps) {
  const { sessionId, canOpenFiles = true, touch = false } = view
  const openSessionLink = useSteady(view.onSessionLink)
  const layOver = useSteady(view.layOver)
  const { remoteHost, cwd, home } = snapshot ?? {}
  // Joined to one string so that the memo below compares the folders by value: a new array with
  // the same names gives the same string. `fileOf` splits it again, 'src/docs' into 'src' and
  // 'docs'.
  const atFolders = snapshot?.atFolders?.join('/')
  const [gallery, setGallery] = useState<Gallery | null>(null)
  const actions = useMemo<ChatActions>(() => {
    const fileOf = (target: string) => withoutMention(target, atFolders?.split('/'))
    return {
      fileOf,
      sessionId,
      transport,
      canOpenPaths: canOpenFiles && !remoteHost,
      // The mention is taken off first, then the line is split from the path, and what remains is
      // resolved against the working and home folders. A failure is logged and doesn't reach the
      // caller.
      openPath: (target, mode) => {
        const { path, line } = fileLineTarget(fileOf(target))
        transport
          .openFile(sessionId, resolveChatPath(path, cwd, home), line, mode)
          .catch(error => console.error('[chat] A file could not be opened:', error))
      },
      openTitle: target => (touch ? `Open ${target}` : chatOpenTitle(target, isMac)),
      openSessionLink,
      openGallery: (images, index) => {
        // When the view offers `layOver`, the lightbox gets the function that it answers with
        // instead of this one, so closing runs through the host's way back. Without it the gallery
        // is simply cleared.
        const close = () => setGallery(null)
        setGallery({ images, index, close: layOver?.(close) ?? close })
      },
    }
  }, [sessionId, transport, canOpenFiles, remoteHost, cwd, home, atFolders, touch, openSessionLink, layOver])
  return (
    <ChatActionsContext value={actions}>
      {children}
      {gallery && <ImageLightbox images={gallery.images} start={gallery.index} onClose={gallery.close} />}
    </ChatActionsContext>
  )
}
