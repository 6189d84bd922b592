import { Monitor, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { SystemInfo } from '../../../shared/system-info'
import { IconButton } from '../ui/button'
import { Page, type PageProps } from '../ui/page/page'
import { Meters } from './meters'
import { StatusPanelSection } from './status-panel-section'
import styles from './system-monitor-page.module.css'

/** Kept while the page is closed, so that it is laid out at once the next time. Null until it is known. */
let lastKnownHasStatus: boolean | null = null

/** One reading of this machine, and of the queues that the person's status command reports. */
export function SystemMonitorPage(props: PageProps) {
  const [isLoading, setIsLoading] = useState(false)
  const [refreshKey, setRefreshKey] = useState(0)
  return (
    <Page
      icon={<Monitor size={16} />}
      title="System Monitor"
      data-system-monitor-page
      actions={
        <IconButton title="Refresh" disabled={isLoading} onClick={() => setRefreshKey(key => key + 1)}>
          <RefreshCw size={16} className={isLoading ? 'turning' : undefined} />
        </IconButton>
      }
      {...props}
    >
      {/* Nothing is asked for while nobody looks, and each time it is all new. */}
      {props.active && <SystemMonitorBody refreshKey={refreshKey} onLoading={setIsLoading} />}
    </Page>
  )
}

interface SystemMonitorBodyProps {
  /** Changes with every wish for a new reading. */
  refreshKey: number
  onLoading(isLoading: boolean): void
}

function SystemMonitorBody({ refreshKey, onLoading }: SystemMonitorBodyProps) {
  const [info, setInfo] = useState<SystemInfo | 'loading' | 'failed'>('loading')
  const [hasStatus, setHasStatus] = useHasStatus()

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key asks for a new reading
  useEffect(() => {
    let isLatest = true
    onLoading(true)
    const take = (answer: SystemInfo | 'failed') => {
      if (!isLatest) return
      setInfo(answer)
      onLoading(false)
    }
    window.api.getSystemInfo().then(take, error => {
      console.error('Failed to get system info:', error)
      take('failed')
    })
    return () => {
      isLatest = false
      onLoading(false)
    }
  }, [refreshKey, onLoading])

  return (
    <div className={styles.content}>
      <div className={styles.cards} data-queues={hasStatus === true} data-unknown={hasStatus === null}>
        <Meters info={info} />
        <StatusPanelSection refreshKey={refreshKey} onConfiguredChange={setHasStatus} />
      </div>
    </div>
  )
}

/** Whether the person set a status command. */
function useHasStatus() {
  const [hasStatus, setHasStatus] = useState(lastKnownHasStatus)
  useEffect(() => {
    if (hasStatus !== null) {
      lastKnownHasStatus = hasStatus
      return
    }
    let isShown = true
    window.api
      .getSettings()
      .then(({ statusCommand }) => Boolean(statusCommand?.trim()))
      .catch(() => false)
      .then(answer => {
        if (isShown) setHasStatus(known => known ?? answer)
      })
    return () => {
      isShown = false
    }
  }, [hasStatus])
  return [hasStatus, setHasStatus] as const
}
