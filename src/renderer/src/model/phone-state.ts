import { useEffect, useState } from 'react'
import type { PhoneState } from '../../../shared/phone/state'

/** What the phone server does; null until it has been asked. The function puts in what a request answered. */
export function usePhoneState() {
  const [state, setState] = useState<PhoneState | null>(null)
  useEffect(() => {
    let isShown = true
    const release = window.api.onPhoneStateChanged(setState)
    window.api
      .getPhoneState()
      .then(answer => isShown && setState(answer))
      .catch(error => console.warn('[phone] state read failed', error))
    return () => {
      isShown = false
      release()
    }
  }, [])
  return [state, setState] as const
}
