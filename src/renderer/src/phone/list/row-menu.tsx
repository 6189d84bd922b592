/*
 * Draws the button at the end of a session's row and the menu it opens. The button part holds
 * where the menu is, null while it is closed, and works out its place from the row, the list and
 * the window. The entries part runs the actions: rename, memo and end are handed to the owner,
 * while pinning and moving send their own request, wait until the list has been read again and
 * then close the menu. One change runs at a time, and its failure is told inside the open menu.
 */
import {
  ChevronDown,
  ChevronRight,
  CircleX,
  Ellipsis,
  FolderInput,
  Hash,
  NotebookPen,
  Pencil,
  Pin,
  PinOff,
} from 'lucide-react'
import { type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { PHONE_API } from '../../../../shared/phone/api'
import type { PhoneSessionFolder, PhoneSessionRow } from '../../../../shared/phone/sessions'
import { IconButton } from '../../ui/button'
import { copyText } from '../../ui/copying'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { lowerEdgeAt } from '../../ui/layers/lower-edge'
import { Menu, MenuItem, MenuRow, MenuRule } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'
import { PreviewMark } from '../../ui/marks/preview-mark'
import { Spinner } from '../../ui/measures'
import { PhoneApiError, sessionPath } from '../requests/client'
import { changeAtOnce } from '../requests/repeating'
import { rowMenuPlace } from './menu-place'
import styles from './row-menu.module.css'

const MENU_WIDTH_PX = 272
/**
 * Long enough to read the outcome of copying before the menu closes.
 */
const COPIED_MS = 900

export interface SessionRowMenuProps {
  session: PhoneSessionRow
  /** Where it may be moved to. */
  folders: readonly PhoneSessionFolder[]
  onRename(session: PhoneSessionRow): void
  onMemo(session: PhoneSessionRow): void
  onEnd(session: PhoneSessionRow): void
  /** The list is to be read again. Answers once it has what was changed. */
  onChanged(): Promise<void>
}

/** What a person does with a session without opening it. */
export function SessionRowMenu(props: SessionRowMenuProps) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  const button = useRef<HTMLButtonElement>(null)
  const toggle = (event: MouseEvent) => {
    const right = event.currentTarget.getBoundingClientRect().right
    // Lines the menu up with the right edge of the button: with that edge at 380, x becomes 380 -
    // 272 = 108. A second tap closes it.
    setAt(at ? null : { ...menuPointBelow(event), x: right - MENU_WIDTH_PX })
  }
  // Given to the menu, which knows its own height. It measures at the time of the call, so a list
  // that has scrolled or a window that has changed is taken as it is then.
  const placeFor = (height: number) => {
    // The button has to stay a direct child of the row's element, or the menu is placed by the
    // wrong box.
    const row = button.current!.parentElement!
    const { right, top: rowTop } = row.getBoundingClientRect()
    const lowest = lowerEdgeAt(right)
    // Without a list around the row the empty object lets both defaults apply, so the area is the
    // whole height down to the lowest edge.
    const { top = 0, bottom = lowest } = row.closest('[data-session-list]')?.getBoundingClientRect() ?? {}
    // Cuts the list down to what is in sight: a list from -30 to 900 with the lowest edge at 800
    // gives an area from 0 to 800.
    return rowMenuPlace({ top: Math.max(top, 0), bottom: Math.min(bottom, lowest) }, rowTop, height)
  }
  return (
    <>
      <IconButton
        ref={button}
        title={`More for ${props.session.name}`}
        className={styles.more}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        {...{ [SUBMENU_ATTRIBUTE]: '' }}
        onClick={toggle}
      >
        <Ellipsis size={20} />
      </IconButton>
      {at && (
        <Menu
          kind="phone-row"
          label={props.session.name}
          at={at}
          width={MENU_WIDTH_PX}
          placeFor={placeFor}
          onClose={() => setAt(null)}
        >
          <Entries {...props} onClose={() => setAt(null)} />
        </Menu>
      )}
    </>
  )
}

/**
 * Mounted with the menu and gone with it, so an old problem, an open folder group or a "Copied"
 * does not show at the next opening.
 */
function Entries({ session, folders, onClose, ...props }: SessionRowMenuProps & { onClose(): void }) {
  // The defaults turn a missing field into "not pinned" and "in no folder", so the comparisons
  // below need not tell undefined from null.
  const { id, pinned = false, sessionFolderId = null } = session
  /** What was chosen and is on its way. */
  const [chosen, setChosen] = useState<'pin' | { folderId: string | null } | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const [areFoldersOpen, setAreFoldersOpen] = useState(false)
  // Null before copying, then whether it worked.
  const [copied, setCopied] = useState<boolean | null>(null)
  const lastFolder = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    // Opening the group can push it below the menu's edge. A layout effect scrolls before the
    // screen is painted, and 'nearest' leaves the menu still if the group is in sight already.
    if (areFoldersOpen) lastFolder.current?.scrollIntoView({ block: 'nearest' })
  }, [areFoldersOpen])
  useEffect(() => {
    if (copied === null) return
    // Closes after a failed copy as well as a good one. The cleanup stops the timer if the menu is
    // closed sooner, and a new onClose starts the wait again.
    const timer = setTimeout(onClose, COPIED_MS)
    return () => clearTimeout(timer)
  }, [copied, onClose])

  // Only the answer was lost.
  // biome-ignore lint/correctness/useExhaustiveDependencies: what a change changes
  useEffect(() => setProblem(null), [pinned, sessionFolderId])

  // The common path of pin and move. `choice` tells which entry spins, `field` names the part of
  // the answer that is expected, and `what` completes the message for a failure without a usable
  // answer.
  const change = async (choice: typeof chosen, route: string, body: object, field: string, what: string) => {
    // While one change is on its way another tap does nothing, so a pin and a move can't cross.
    if (chosen) return
    setChosen(choice)
    setProblem(null)
    try {
      await changeAtOnce<Record<string, unknown>>(sessionPath(route, id), body, [field])
      // What it has changed shows as it closes.
      await props.onChanged()
      onClose()
    } catch (error) {
      // A 404 is treated like a lost answer and gets the general text. Other errors from the
      // computer speak in their own words.
      const isAnswered = error instanceof PhoneApiError && error.status !== 404
      setProblem(isAnswered ? error.message : `Could not ${what} — try again.`)
      // The change may have been made although the request failed. Reading the list again then
      // brings a new pinned or sessionFolderId, which clears the problem through the effect above.
      void props.onChanged()
    }
    setChosen(null)
  }
  // Sends the wanted state and not "toggle", so the same request sent twice ends in the same
  // place.
  const pin = () => change('pin', PHONE_API.pin, { pinned: !pinned }, 'pinned', pinned ? 'unpin' : 'pin')
  const move = (folderId: string | null) =>
    change({ folderId }, PHONE_API.folder, { folderId }, 'sessionFolderId', 'move it')
  // Here a null folderId means "No folder", while a null `chosen` means that nothing is under way.
  // The checks come first so that the two aren't mixed up.
  const isMovingTo = (folderId: string | null) =>
    chosen !== null && chosen !== 'pin' && chosen.folderId === folderId
  const PinIcon = pinned ? PinOff : Pin
  const FolderArrow = areFoldersOpen ? ChevronDown : ChevronRight

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has no place in a menu
    <div role="group" aria-busy={chosen !== null} className={styles.entries}>
      <MenuItem icon={<Pencil size={18} />} onChoose={() => props.onRename(session)}>
        Rename
      </MenuItem>
      <MenuItem icon={chosen === 'pin' ? <Spinner /> : <PinIcon size={18} />} stays onChoose={pin}>
        <PreviewMark>{pinned ? 'Unpin' : 'Pin to Top'}</PreviewMark>
      </MenuItem>
      {folders.length > 0 && (
        <MenuRow
          icon={<FolderInput size={18} />}
          aria-expanded={areFoldersOpen}
          end={<FolderArrow size={18} className={styles.arrow} />}
          onClick={() => setAreFoldersOpen(!areFoldersOpen)}
        >
          <PreviewMark>Move to Folder</PreviewMark>
        </MenuRow>
      )}
      {areFoldersOpen && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset has no place in a menu
        <div ref={lastFolder} role="group" aria-label="Move to Folder">
          {sessionFolderId !== null && (
            <MenuItem icon={isMovingTo(null) && <Spinner />} stays onChoose={() => move(null)}>
              No folder
            </MenuItem>
          )}
          {folders.map(folder => (
            <MenuItem
              key={folder.id}
              icon={isMovingTo(folder.id) && <Spinner />}
              stays
              checked={folder.id === sessionFolderId}
              disabled={folder.id === sessionFolderId}
              {...(folder.id === sessionFolderId && { title: 'Here now' })}
              onChoose={() => move(folder.id)}
            >
              {folder.name}
            </MenuItem>
          ))}
        </div>
      )}
      {problem && (
        <p className={styles.problem} role="alert">
          {problem}
        </p>
      )}
      <MenuItem
        icon={<Hash size={18} />}
        stays
        onChoose={async () => setCopied(await copyText(id, 'session ID'))}
      >
        {copied === null ? 'Copy Session ID' : copied ? 'Copied' : 'Could not copy'}
      </MenuItem>
      <MenuItem icon={<NotebookPen size={18} />} onChoose={() => props.onMemo(session)}>
        <PreviewMark>Memo</PreviewMark>
      </MenuItem>
      <MenuRule />
      <MenuItem icon={<CircleX size={18} />} danger onChoose={() => props.onEnd(session)}>
        End session
      </MenuItem>
    </div>
  )
}
