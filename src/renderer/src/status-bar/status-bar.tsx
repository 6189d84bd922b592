/*
 * Draws the bar with the listening ports, their context menu and the usage display. The main
 * process pushes port lists into `StatusBar`, which filters them by the settings at each render,
 * so a changed setting shows without a new list. The menu's actions run as promises through
 * `sayWhyNot`, which turns a failure into a toast. Refreshing only asks for a new scan; the ports
 * themselves still come through the subscription.
 */
import { Activity, EyeOff, Folder, FolderX, Funnel, OctagonX, RefreshCw } from 'lucide-react'
import { type MouseEvent, useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { ListeningPort } from '../../../shared/listening-port'
import { handleIgnorePort, handleIgnoreProcess, handleKillProcess } from '../model/edits/port-monitor'
import { useWindow } from '../model/model'
import { openAddress } from '../open-outside'
import { openSettings } from '../settings/open-settings'
import { Menu, MenuHeading, MenuItem } from '../ui/layers/menu'
import { type MenuPoint, menuPointOf } from '../ui/layers/menu-point'
import { showToast } from '../ui/notices/toast'
import { scrollSideways } from '../ui/scroll-sideways'
import { folderOf, shownPorts } from './shown-ports'
import styles from './status-bar.module.css'
import { UsageIndicator } from './usage-indicator'

/** Along the window's lower edge: what listens on this machine, and how much of the agents' limits is used. */
export function StatusBar() {
  const [ports, setPorts] = useState<readonly ListeningPort[]>([])
  // What `onPortUpdate` returns becomes the effect's cleanup, so it has to be the function that
  // ends the subscription.
  useEffect(() => window.api.onPortUpdate(setPorts), [])
  // Holds the entry itself, not its place in the list, so an open menu keeps its process when a
  // new list arrives.
  const [menu, setMenu] = useState<{ port: ListeningPort; at: MenuPoint } | null>(null)
  // The selector builds a new object at each call. Compared by identity it would count as a change
  // every time; `useShallow` compares the three fields instead.
  const settings = useWindow(
    useShallow(({ settings: { portFilter, ignoredPorts, ignoredProcesses } }) => ({
      portFilter,
      ignoredPorts,
      ignoredProcesses,
    })),
  )
  const shown = shownPorts(ports, settings)
  const { portFilter } = settings
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press leaves the keyboard in the session
    <footer className={styles.bar} onMouseDown={event => event.preventDefault()}>
      <span className={styles.item}>
        <Activity size={12} />
        Active Ports:
      </span>
      <RefreshButton />
      {portFilter?.enabled && (
        <button
          type="button"
          className={styles.item}
          title="Click to configure port range"
          onClick={() => openSettings('port-monitoring')}
        >
          <Funnel size={12} />
          {portFilter.minPort}-{portFilter.maxPort}
        </button>
      )}
      <div className={styles.ports} onWheel={scrollSideways}>
        {shown.map(port => (
          <PortEntry
            key={`${port.port} ${port.pid}`}
            entry={port}
            onMenu={event => setMenu({ port, at: menuPointOf(event) })}
          />
        ))}
        {shown.length === 0 && <span className="truncate">No active ports detected</span>}
      </div>
      <UsageIndicator />
      {menu && <PortMenu {...menu} onClose={() => setMenu(null)} />}
    </footer>
  )
}

/**
 * The button is disabled while it turns, so a request that doesn't answer would lock it. After
 * this time it is released anyway.
 */
const MAX_REFRESH_MS = 3000
/** The turning can be seen however quick the answer is. */
const REFRESH_END_MS = 500

function RefreshButton() {
  const [isRefreshing, setIsRefreshing] = useState(false)
  // An answer after 40 ms lets the icon turn until about 540 ms. Without an answer it stops at
  // 3000 ms. A failed request is only logged and ends the turning in the same way.
  const refresh = async () => {
    setIsRefreshing(true)
    // The third argument is handed to `setIsRefreshing` when the timer fires.
    const safety = setTimeout(setIsRefreshing, MAX_REFRESH_MS, false)
    try {
      await window.api.refreshPorts()
    } catch (error) {
      console.error('Failed to refresh ports:', error)
    }
    // Without this, the timer of a finished refresh could cut short the turning of the next one.
    clearTimeout(safety)
    setTimeout(setIsRefreshing, REFRESH_END_MS, false)
  }
  return (
    <button
      type="button"
      className={styles.refresh}
      title="Refresh ports"
      aria-label="Refresh ports"
      disabled={isRefreshing}
      onClick={refresh}
    >
      <RefreshCw size={12} className={isRefreshing ? 'turning' : undefined} />
    </button>
  )
}

/**
 * A left click on the number opens the port in the browser, and a right click anywhere on the
 * entry opens the menu. Without a known folder, the folder part is left out and the tooltip says
 * Unknown.
 */
function PortEntry({ entry, onMenu }: { entry: ListeningPort; onMenu(event: MouseEvent): void }) {
  const { port, pid, command, cwd } = entry
  const folder = folderOf(entry)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu also opens from the button inside
    <span
      className={styles.item}
      title={`PID: ${pid}\nCommand: ${command}\nPath: ${cwd || 'Unknown'}\nClick to open in browser`}
      onContextMenu={onMenu}
    >
      <button type="button" className={styles.port} onClick={() => openAddress(`http://localhost:${port}/`)}>
        {port}
      </button>
      {folder && (
        <>
          <Folder size={12} />
          {folder}
        </>
      )}
    </span>
  )
}

interface PortMenuProps {
  port: ListeningPort
  at: MenuPoint
  onClose(): void
}

/**
 * Ignoring a folder is offered only when its name is known, as the name is what gets stored and
 * compared in `shownPorts`. Ignoring the port works either way.
 */
function PortMenu({ port: entry, at, onClose }: PortMenuProps) {
  const { port, pid } = entry
  const folder = folderOf(entry)
  return (
    <Menu kind="port" label={`Port ${port}`} at={at} width={184} flips onClose={onClose}>
      <MenuHeading>
        Port {port} ({folder})
      </MenuHeading>
      <MenuItem icon={<OctagonX size={14} />} danger onChoose={() => endProcess(pid, port)}>
        Kill Process
      </MenuItem>
      <MenuItem icon={<EyeOff size={14} />} onChoose={() => sayWhyNot(handleIgnorePort(port))}>
        Ignore Port {port}
      </MenuItem>
      {folder && (
        <MenuItem icon={<FolderX size={14} />} onChoose={() => sayWhyNot(handleIgnoreProcess(folder, port))}>
          Ignore '{folder}'
        </MenuItem>
      )}
    </Menu>
  )
}

/**
 * `handleKillProcess` can also report failure by resolving to a falsy value. That is turned into
 * an error here, so both kinds of failure reach the same toast.
 */
const endProcess = (pid: number, port: number) =>
  sayWhyNot(
    handleKillProcess(pid, port).then(hasEnded => {
      if (!hasEnded) throw new Error(`The process on port ${port} did not end.`)
    }),
  )

/**
 * Takes a promise that is already running and handles its rejection, so the menu items can drop
 * the result without leaving an unhandled rejection.
 */
async function sayWhyNot(done: Promise<unknown>): Promise<void> {
  try {
    await done
  } catch (error) {
    console.error('[status-bar]', error)
    showToast({ tone: 'failed', text: (error as Error).message })
  }
}
