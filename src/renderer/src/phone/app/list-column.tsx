/*
 * Draws the column with the Mac's sessions, under a header with settings, alerts and feedback and
 * a row of buttons to the other places. The list and the connection flags come from the store in
 * `mac`, while `me` decides which controls appear at all. Picking a session or a panel goes up
 * through the callbacks. Changes to the list go to `mac` instead, whose store then draws the
 * column again.
 */
import { BookOpen, Gauge, LayoutGrid, MessageSquareWarning } from 'lucide-react'
import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { PhoneSessionRow } from '../../../../shared/phone/sessions'
import logo from '../../../public/icon.svg?inline'
import { Button, IconButton } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { Spinner } from '../../ui/measures'
import { AlertsMenu } from '../alerts/alerts-menu'
import { openPhoneFeedback } from '../feedback/phone-feedback'
import { SessionList } from '../list/session-list'
import { chatPreferences, type MeWithAccess, usePhoneChatSettings } from '../settings/phone-chat-settings'
import { PhoneSettingsMenu } from '../settings/settings-menu'
import styles from './list-column.module.css'
import type { Mac } from './mac'
import { BOARD_ENTRY, DOCK_PANEL_ENTRY, USAGE_ENTRY, type ViewEntry } from './navigation'

// Part of the code: a line that breaks may keep whatever comes by itself.
export const APP_LOGO = logo

interface ListColumnProps {
  mac: Mac
  me: MeWithAccess
  activeId: string | null
  onOpen(session: PhoneSessionRow): void
  onOpenPanel(panel: ViewEntry): void
  /** The screen below is what it is about. */
  onGiveFeedback(): void
}

/** Who this is, the ways to everything else, and the sessions. */
export function ListColumn({ mac, me, activeId, onOpen, onOpenPanel, onGiveFeedback }: ListColumnProps) {
  // Taken without a selector, so a change to any field of the state, `readChat` too, draws the
  // column again.
  const { sessions, isOffline, isRefreshing } = useStore(mac.state)
  const preferences = chatPreferences(me, usePhoneChatSettings())
  // Roles other than 'drive' lose the settings menu and renaming, and get "view only" beside their
  // name.
  const isDriving = me.role === 'drive'
  // Whoever comes through Tailscale is shown by login, all others by the label of their device.
  const name = me.via === 'tailscale' ? me.login : me.deviceLabel
  // While `sessions` is null the first list is still awaited, and asking here would only ask
  // twice. A failure goes unnoticed here, as `readAgain` swallows it; the regular polling is what
  // reports a lost line.
  useEffect(() => {
    // Whoever opens the list sees what is so now, not at the last regular reading.
    if (mac.state.getState().sessions) void mac.readAgain()
  }, [mac])
  // Offline wins over refreshing, so at most one of the two bands shows. An ended session leaves
  // the list at once through `mac.change`, which also outdates readings already under way, so an
  // older list can't bring its row back.
  return (
    <div className={styles.column}>
      <header className={styles.head}>
        <img src={APP_LOGO} alt="" width={32} height={32} />
        <h1>
          Orvane
          <small className="truncate">
            {name}
            {!isDriving && ' · view only'}
          </small>
        </h1>
        {me.feedback && (
          <IconButton
            title="Send feedback about this screen"
            aria-label="Feedback"
            onClick={() => {
              // Called first, so the owner of this column hears of it before the feedback opens.
              // The opening itself isn't waited for.
              onGiveFeedback()
              void openPhoneFeedback()
            }}
          >
            <MessageSquareWarning size={20} />
          </IconButton>
        )}
        {isDriving && (
          <PhoneSettingsMenu
            quickReplies={me.quickReplies ?? []}
            quickRepliesOn={preferences.showQuickReplies}
            pinLastOn={preferences.pinLastMessage}
          />
        )}
        {me.push && <AlertsMenu publicKey={me.push.publicKey} />}
      </header>
      {isOffline && (
        <p className={styles.band} role="status">
          Reconnecting to the {computerWord}…
        </p>
      )}
      {!isOffline && isRefreshing && (
        <p className={styles.band} role="status">
          <Spinner /> Refreshing…
        </p>
      )}
      <div className={styles.places}>
        {me.dock && (
          <Button icon={<BookOpen size={18} />} onClick={() => onOpenPanel(DOCK_PANEL_ENTRY)}>
            Dock
          </Button>
        )}
        <Button icon={<LayoutGrid size={18} />} onClick={() => onOpenPanel(BOARD_ENTRY)}>
          Board
        </Button>
        <Button icon={<Gauge size={18} />} onClick={() => onOpenPanel(USAGE_ENTRY)}>
          Usage
        </Button>
      </div>
      <SessionList
        data={sessions}
        activeId={activeId}
        canRename={isDriving}
        onOpen={onOpen}
        onRenamed={mac.renamed}
        onEnded={id => mac.change(rows => rows.filter(row => row.id !== id))}
        onChanged={mac.readAgain}
      />
    </div>
  )
}
