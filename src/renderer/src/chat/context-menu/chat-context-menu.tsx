/*
 * Offers actions for a piece of chat text: copying, quoting, opening it as a path or opening it as
 * a link. Which items appear depends on the text and on which optional functions the transport and
 * the caller supply. Copying reports its result in the menu itself, while paths that fail to open
 * are reported in a toast through `sayWhyNot`.
 */
import { Check, CodeXml, Copy, ExternalLink, Folder, MessageSquareQuote } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import { copyText } from '../../ui/copying'
import { Menu, MenuItem } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'
import { fileManagerWords } from '../../ui/mac'
import { showToast } from '../../ui/notices/toast'
import { addressIn, isSingleLine } from './chat-menu-text'

const COPIED_MS = 400
const EDGE_MARGIN_PX = 4

export interface ChatMenuTarget extends MenuPoint {
  text: string
  /** The words quoted, with a link to the answer that they come from. */
  comment?: string
}

interface ChatContextMenuProps {
  target: ChatMenuTarget
  sessionId: string
  transport: Pick<ChatTransport, 'openLink' | 'openPathInEditor' | 'revealPath'>
  onClose(): void
  onCopied?(): void
  /** Puts a text into the message box. */
  onComment?(text: string): void
}

/** What can be done with words in a chat. */
export function ChatContextMenu({
  target,
  sessionId,
  transport,
  onClose,
  onCopied,
  onComment,
}: ChatContextMenuProps) {
  const { text, comment } = target
  const [isCopied, setIsCopied] = useState(false)
  // The effects below call the newest `onClose` through this without listing it as a dependency.
  // Otherwise a parent that passes a new function on each render would attach the listeners again
  // and restart the timer.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    const listen = () => close()
    window.addEventListener('wheel', listen, { passive: true })
    window.addEventListener('blur', listen)
    return () => {
      window.removeEventListener('wheel', listen)
      window.removeEventListener('blur', listen)
    }
  }, [])
  useEffect(() => {
    if (!isCopied) return
    // The check mark stays for this moment before the menu closes. The cleanup stops the timer if
    // the menu goes away earlier, so `onClose` isn't called late.
    const timer = setTimeout(() => close(), COPIED_MS)
    return () => clearTimeout(timer)
  }, [isCopied])

  const copy = async () => {
    if (await copyText(text, 'the words')) {
      onCopied?.()
      return setIsCopied(true)
    }
    // A failed copy has no check mark to show, so the menu closes at once and the toast tells of
    // it.
    onClose()
    showToast({ tone: 'failed', text: 'The words could not be copied.' })
  }
  const isLine = isSingleLine(text)
  const address = isLine ? addressIn(text) : null
  return (
    <Menu
      kind="chat"
      label="Words in the chat"
      at={target}
      width={184}
      margin={EDGE_MARGIN_PX}
      onClose={onClose}
    >
      <MenuItem icon={isCopied ? <Check size={14} /> : <Copy size={14} />} stays onChoose={copy}>
        {isCopied ? 'Copied' : 'Copy'}
      </MenuItem>
      {comment !== undefined && onComment && (
        <MenuItem
          icon={<MessageSquareQuote size={14} />}
          title="Put the answer's link and these words in the message box, to comment on them"
          onChoose={() => onComment(comment)}
        >
          Comment in chat
        </MenuItem>
      )}
      {isLine && transport.openPathInEditor && (
        <MenuItem
          icon={<CodeXml size={14} />}
          onChoose={() => void sayWhyNot(text, transport.openPathInEditor!(sessionId, text))}
        >
          Open in Editor
        </MenuItem>
      )}
      {isLine && transport.revealPath && (
        <MenuItem
          icon={<Folder size={14} />}
          onChoose={() => void sayWhyNot(text, transport.revealPath!(sessionId, text))}
        >
          {fileManagerWords().reveal}
        </MenuItem>
      )}
      {address && (
        <MenuItem icon={<ExternalLink size={14} />} onChoose={() => transport.openLink(address)}>
          Open as Link
        </MenuItem>
      )}
    </Menu>
  )
}

/**
 * Takes a call already under way. An answer of false gives the general sentence, a rejection with
 * an Error gives its own message, and true shows nothing. Rejections end here, which is why the
 * callers can drop the promise with `void`.
 */
async function sayWhyNot(path: string, opening: Promise<boolean>): Promise<void> {
  let problem = `“${path}” could not be opened.`
  try {
    if (await opening) return
  } catch (error) {
    console.error('[chat] A path could not be opened:', error)
    if (error instanceof Error) problem = error.message
  }
  showToast({ tone: 'failed', text: problem })
}
