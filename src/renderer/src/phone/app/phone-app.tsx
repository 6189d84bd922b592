/*
 * Chooses what the phone's page shows, from the connection state in `mac.state`, the place that
 * `usePlace` reads from the history, and the chat settings. `PhoneApp` holds back everything else
 * until the Mac has answered who this phone is and has let it in. In `Application` a press doesn't
 * set what is shown: it calls a function of the navigation, and the changed place comes back
 * through `usePlace` and draws the page anew. Fresh lists take two ways, through the store to the
 * screen and through `mac.onList` to the notices.
 */
import { Menu as MenuIcon } from 'lucide-react'
import { Suspense, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { setSessionCatalog } from '../../../../shared/organisation/session-catalog'
import { parseSessionLink } from '../../../../shared/organisation/session-links'
import type { PhoneSessionRow } from '../../../../shared/phone/sessions'
import type { Workspace } from '../../../../shared/records/workspaces'
import { Boundary, FailedPlace } from '../../ui/boundary'
import { IconButton } from '../../ui/button'
import { Spinner } from '../../ui/measures'
import { HandoffNoticeToast } from '../../ui/notices/handoff-notice'
import { Toasts } from '../../ui/notices/toast'
import { DropletPill } from '../alerts/droplet-pill'
import {
  type Droplet,
  dropletFor,
  isStillSo,
  nextSeen,
  type SeenSessions,
  waitingElsewhere,
} from '../alerts/notices'
import { renewAlerts } from '../alerts/push'
import { PhoneFeedback } from '../feedback/phone-feedback'
import { threadsOf } from '../list/list-model'
import { PairScreen } from '../pairing/pair-screen'
import { onConnectionReturn } from '../requests/page-return'
import screenStyles from '../session/session-screen.module.css'
import { chatPreferences, type MeWithAccess, usePhoneChatSettings } from '../settings/phone-chat-settings'
import { onEdgeSwipe } from './edge-swipe'
import { LatePart } from './late-part'
import { Awaited, fetchPartsAhead, lazyPart, smallPart } from './lazy-part'
import { lensOf } from './lenses'
import { ListColumn } from './list-column'
import type { Mac } from './mac'
import {
  BOARD_ENTRY,
  closePanel,
  DOCK_PANEL_ENTRY,
  DRAWER_ENTRY,
  openAddress,
  openPanel,
  openSession,
  RELATED_ENTRY,
  setEndedSessions,
  USAGE_ENTRY,
  usePlace,
} from './navigation'
import styles from './phone-app.module.css'
import { ConnectingScreen, UnreachableScreen } from './start-screens'
import { useEndedNotice } from './use-ended-notice'
import { useWide } from './use-wide'

/** The list is drawn first. */
const AHEAD_DELAY_MS = 200
/**
 * Each part comes by a dynamic import, so the list can be drawn before its code is there. The
 * `Suspense` around each place shows something in the meantime.
 */
const SessionScreen = lazyPart(() => import('../session/session-screen'))
const PhoneBoardPanel = smallPart(() => import('../panels/board-panel'))
const PhoneUsagePanel = smallPart(() => import('../panels/usage-panel'))
const DockHost = smallPart(() => import('../dock/dock-host'))

/** The phone's page. */
export function PhoneApp({ mac }: { mac: Mac }) {
  const { me, isOffline } = useStore(mac.state)
  // Tied to `mac` alone: another one stops the old connection before the new one starts.
  useEffect(() => {
    mac.start()
    // Whoever comes by an alert wants the session, not the list. What fails here is asked for again below.
    if (usePlace.getState().sessionId) SessionScreen.fetchAhead().catch(() => {})
    return () => mac.stop()
  }, [mac])
  // `isOffline` decides only while `me` is missing. A connection lost later leaves the page
  // standing and is handed down to its parts instead.
  if (!me) return isOffline ? <UnreachableScreen onRetry={mac.readMe} /> : <ConnectingScreen />
  if (me.access === 'none') return <PairScreen reason={me.reason} onPaired={mac.readMe} />
  return <Application mac={mac} me={me} />
}

/** Whoever opens a session before its agent is known hasn't chosen the terminal: the chat comes once there is one. */
const defaultView = ({ id, agent }: PhoneSessionRow) => (agent ? lensOf(id) : null)

function Application({ mac, me }: { mac: Mac; me: MeWithAccess }) {
  const { sessions, isOffline, isRefreshing, readChat } = useStore(mac.state)
  const { sessionId, view, panel, file } = usePlace()
  const isWide = useWide()
  const settings = usePhoneChatSettings()
  // Null without an id in the address, before the first list, and for an id that the list doesn't
  // have. In each of these cases the list is drawn, so an address such as `/?session=abc` shows it
  // until the row arrives.
  const open = sessions?.sessions.find(({ id }) => id === sessionId) ?? null
  const [droplet, setDroplet] = useNotices(mac, open?.id ?? null, panel)
  useStartedPage(mac, me)
  useEndedNotice(mac, {
    sessionId,
    open,
    hasList: sessions !== null,
    isListOpen: panel === DRAWER_ENTRY,
  })

  // Without an agent the view is null and stays out of the address, so `view ?? lensOf(open.id)`
  // below is worked out at each drawing and can still change.
  const openRow = (session: PhoneSessionRow) => openSession(session.id, defaultView(session))
  const openId = (id: string) => {
    const session = sessions?.sessions.find(row => row.id === id)
    if (session) openRow(session)
    // It ended meanwhile.
    else if (panel === RELATED_ENTRY) closePanel()
  }
  // Takes the beginnings of ids in lower case: `1a2b` finds `1A2B-77`. The first ref that has a
  // row wins, and no refs find nothing. Reads the store and not `sessions` of this drawing, which
  // would still be the old list after the `await` in `openLink`.
  const findLinked = (refs: readonly string[]) =>
    refs
      .map(ref => mac.state.getState().sessions?.sessions.find(({ id }) => id.toLowerCase().startsWith(ref)))
      .find(Boolean)
  const openLink = async (text: string) => {
    // A text that is no link gives an empty list of refs. A failed read is swallowed, and if the
    // second search finds nothing either, the place stays as it is.
    const refs = parseSessionLink(text) ?? []
    // It may only just have been made.
    if (!findLinked(refs)) await mac.readSessions().catch(() => null)
    const found = findLinked(refs)
    if (found) openRow(found)
  }
  const openThread = (childId: string) => {
    // The place changes before the list knows the thread. Until `readAgain` brings its row, `open`
    // is null and the list stands in for it.
    openSession(childId, 'chat')
    if (!findLinked([childId.toLowerCase()])) void mac.readAgain()
  }
  const openFromDroplet = () => {
    // Looked up at the press, as the session may have left the list since the droplet came; then
    // only the droplet goes.
    const session = sessions?.sessions.find(({ id }) => id === droplet?.sessionId)
    setDroplet(null)
    if (session) openSession(session.id, session.agent ? 'chat' : null)
  }

  // The exact opposite of the condition for the side column below, so `list` is mounted in one of
  // the two places and never in both.
  const hasDrawer = !isWide && open !== null
  // Turned sideways, the phone shows the list beside the session.
  const hasNeedlessDrawer = isWide && panel === DRAWER_ENTRY
  // Depends on the boolean, so a new list or another drawing doesn't close a second time and go
  // back one entry too far.
  useEffect(() => {
    if (hasNeedlessDrawer) closePanel()
  }, [hasNeedlessDrawer])
  // A file lies over the session without being a panel, so it has to be asked for separately. What
  // `onEdgeSwipe` returns is the effect's cleanup.
  const canSwipe = hasDrawer && panel === null && file === null
  useEffect(() => {
    if (canSwipe) return onEdgeSwipe(() => openPanel(DRAWER_ENTRY))
  }, [canSwipe])

  const list = (
    <ListColumn
      mac={mac}
      me={me}
      activeId={sessionId}
      onOpen={openRow}
      onOpenPanel={openPanel}
      onGiveFeedback={() => hasDrawer && panel === DRAWER_ENTRY && closePanel()}
    />
  )
  const waiting = settings.alerts && sessions ? waitingElsewhere(sessions.sessions, open?.id ?? null) : 0
  // `key` and `of` carry the session's id, so another session starts with fresh state and isn't
  // held up by the failure of the one before. `sessions!` holds wherever `open` is set, since the
  // row was found in that list. The droplet is checked against the current rows at each drawing,
  // not just when it came.
  return (
    <div className={styles.app}>
      {(isWide || !open) && <div className={styles.side}>{list}</div>}
      {open && (
        <Boundary of={open.id} instead={<FailedPlace title="This session can’t be shown" />}>
          <Suspense
            fallback={
              <SessionOnItsWay name={open.name} onMenu={isWide ? null : () => openPanel(DRAWER_ENTRY)} />
            }
          >
            <SessionScreen
              key={open.id}
              session={open}
              lens={view ?? lensOf(open.id)}
              role={me.role}
              isWide={isWide}
              waitingElsewhere={waiting}
              isOffline={isOffline}
              isRefreshing={isRefreshing}
              isRead={readChat === open.id}
              preferences={chatPreferences(me, settings)}
              onOpenSession={openId}
              isRelatedOpen={panel === RELATED_ENTRY}
              threads={threadsOf(sessions!, open.id)}
              stateOf={id => sessions!.sessions.find(row => row.id === id)?.state}
              onMenu={() => openPanel(DRAWER_ENTRY)}
              listener={mac}
              onRenamed={mac.renamed}
              onSessionLink={link => void openLink(link)}
              onOpenThread={openThread}
            />
          </Suspense>
        </Boundary>
      )}
      {isWide && !open && <main className={styles.empty}>{sessions && 'Pick a session.'}</main>}
      {hasDrawer && panel === DRAWER_ENTRY && (
        <>
          {/* biome-ignore lint/a11y/noStaticElementInteractions: the list has its own ways out */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
          <div className={styles.dim} onClick={closePanel} />
          <div className={styles.drawer}>{list}</div>
        </>
      )}
      <Suspense fallback={<LatePart />}>
        {panel === BOARD_ENTRY && (
          <PhoneBoardPanel data={sessions} isOffline={isOffline} onClose={closePanel} onOpen={openRow} />
        )}
        {panel === USAGE_ENTRY && <PhoneUsagePanel onClose={closePanel} />}
        {panel === DOCK_PANEL_ENTRY && me.dock && (
          <DockHost canOpen={me.role === 'drive'} onOpenSession={openId} />
        )}
      </Suspense>
      {droplet && settings.alerts && isStillSo(droplet, sessions?.sessions ?? []) && (
        <DropletPill droplet={droplet} onOpen={openFromDroplet} onClose={() => setDroplet(null)} />
      )}
      <PhoneFeedback
        me={me}
        sessionId={open?.id ?? null}
        lens={open && (open.agent ? (view ?? lensOf(open.id)) : 'terminal')}
      />
      <Toasts>
        <HandoffNoticeToast />
      </Toasts>
    </div>
  )
}

/** As the session's screen begins, whose code comes on a slow line. */
const SessionOnItsWay = ({ name, onMenu }: { name: string; onMenu: (() => void) | null }) => (
  <main className={screenStyles.screen}>
    <header className={screenStyles.head}>
      {onMenu && (
        <IconButton title="Sessions" onClick={onMenu}>
          <MenuIcon size={22} />
        </IconButton>
      )}
      <div className={screenStyles.name}>
        <span className="truncate">{name}</span>
      </div>
    </header>
    <div className={styles.empty}>
      <span className={styles.late}>
        <Spinner />
        <Awaited />
      </span>
    </div>
  </main>
)

/** What other sessions have to say over the page. */
function useNotices(mac: Mac, openId: string | null, panel: string | null) {
  const [droplet, setDroplet] = useState<Droplet | null>(null)
  // Null until the first list has been heard.
  const seen = useRef<SeenSessions | null>(null)
  const isOn = usePhoneChatSettings(({ alerts }) => alerts)
  // An effect event sees the current `openId` and `isOn`, so the listener on `mac` needn't be set
  // again when they change.
  const hear = useEffectEvent((rows: readonly PhoneSessionRow[]) => {
    const now = Date.now()
    const news = rows.filter(row => !mac.hasSeenEnd(row))
    // Must come before `seen.current` is replaced, or the list would be compared with itself. Rows
    // whose end was seen are left out of the news but still go into what is remembered. That
    // happens with alerts off as well, so turning them on starts from the latest list and not from
    // an old one.
    const next = dropletFor(seen.current, news, openId, now)
    seen.current = nextSeen(seen.current, rows, now)
    if (next && isOn) setDroplet(next)
  })
  /** What the person has in sight as they leave it is no news. Lists come at their own times. */
  const leave = useEffectEvent(() => {
    const rows = mac.state.getState().sessions?.sessions
    if (rows && seen.current) seen.current = nextSeen(seen.current, rows, Date.now())
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each session is left
  useEffect(() => () => leave(), [openId])
  useEffect(() => {
    // `onList` holds a single listener, which is taken away when the page goes.
    mac.onList = rows => hear(rows)
    return () => {
      mac.onList = null
    }
  }, [mac])
  useEffect(() => {
    if (!isOn) setDroplet(null)
  }, [isOn])
  // Whoever has gone there in another way needs it no more, nor who opens a list that says the same.
  useEffect(() => setDroplet(shown => (shown?.sessionId === openId ? null : shown)), [openId])
  useEffect(() => {
    if (panel === DRAWER_ENTRY || panel === BOARD_ENTRY) setDroplet(null)
  }, [panel])
  return [droplet, setDroplet] as const
}

async function saveMemos(): Promise<void> {
  // Imported at the call, so the code for memos is fetched when the first saving is due.
  const { saveKeptMemos } = await import('../memo/memos')
  await saveKeptMemos()
}

/** What comes once the phone is let in and its list is on screen. */
function useStartedPage(mac: Mac, me: MeWithAccess): void {
  const sessions = useStore(mac.state, state => state.sessions)
  // Turns true with the first list and then stays the same from list to list, so the fetching
  // below isn't started over by each of them.
  const hasList = sessions !== null
  const publicKey = me.push?.publicKey
  useEffect(() => {
    if (!sessions) return
    const known = sessions.sessions.map(({ id, name }) => ({ id, name }))
    // Names are all that chats read of them here.
    setSessionCatalog({ workspaces: [{ sessions: known } as unknown as Workspace], relations: [] })
    // Replaced with each list, as the function keeps the ids it was made with. An empty list makes
    // every session count as ended; before the first list, none does.
    setEndedSessions(sessionId => known.every(({ id }) => id !== sessionId))
  }, [sessions])
  useEffect(() => {
    if (!hasList) return
    const fetchAhead = async () => {
      // One after another, so on a slow line the session's screen doesn't share it with the rest.
      // A step that fails ends the chain, and the later ones are left out.
      await SessionScreen.fetchAhead()
      const { resumeOutbox } = await import('../session/outbox')
      await Promise.all([resumeOutbox(), saveMemos()])
      await fetchPartsAhead()
    }
    const timer = setTimeout(() => {
      fetchAhead().catch(error => console.warn('[phone] not everything was fetched ahead:', error))
    }, AHEAD_DELAY_MS)
    const stop = onConnectionReturn(() => {
      saveMemos().catch(error => console.warn('[phone] memos wait for the next connection:', error))
    })
    return () => {
      clearTimeout(timer)
      stop()
    }
  }, [hasList])
  useEffect(() => {
    if (!publicKey) return
    renewAlerts(publicKey).catch(error => console.warn('[phone] alerts were not renewed:', error))
  }, [publicKey])
  useEffect(() => {
    const hear = ({ data }: MessageEvent) => {
      // The message can have any shape, so each field is checked. `/?session=abc` is opened, an
      // address that begins with a scheme is passed over.
      if (data?.type === 'open' && typeof data.url === 'string' && data.url.startsWith('/')) {
        openAddress(data.url)
      }
    }
    // Browsers leave `serviceWorker` undefined where the page has no secure context.
    navigator.serviceWorker?.addEventListener('message', hear)
    return () => navigator.serviceWorker?.removeEventListener('message', hear)
  }, [])
}
