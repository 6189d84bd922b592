import { useEffect, useState } from 'react'
import type { RemoteHost } from '../../../shared/remote/hosts'

/** The saved hosts, as they are now; null until they are known. */
export function useRemoteHosts(): RemoteHost[] | null {
  const [hosts, setHosts] = useState<RemoteHost[] | null>(null)
  useEffect(() => {
    let isHeard = false
    const take = (list: RemoteHost[]) => {
      isHeard = true
      setHosts(list)
    }
    const unsubscribe = window.api.onRemoteHostsChanged(take)
    window.api
      .listRemoteHosts()
      .catch(error => {
        console.error('[remote] the hosts are not there:', error)
        return []
      })
      // What was told in the meantime is newer.
      .then(list => isHeard || take(list))
    return () => {
      isHeard = true
      unsubscribe()
    }
  }, [])
  return hosts
}
