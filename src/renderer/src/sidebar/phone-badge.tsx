/*
 * Shows that the phone connection is on and how many phones use it, and turns it off after a
 * confirmation. The state comes from `usePhoneState`, and the answer to turning off is handed back
 * to it. Once that state no longer says running, the badge draws nothing.
 */
import { Smartphone, X } from 'lucide-react'
import { useState } from 'react'
import { usePhoneState } from '../model/phone-state'
import { openSettings } from '../settings/open-settings'
import { IconButton } from '../ui/button'
import { ConfirmationModal } from '../ui/layers/confirmation-modal'
import { computerWord } from '../ui/mac'
import styles from './phone-badge.module.css'

/** At the sidebar's foot for as long as phones can reach this machine. */
export function PhoneBadge() {
  const [state, setState] = usePhoneState()
  const [isAsking, setIsAsking] = useState(false)
  const [isBusy, setIsBusy] = useState(false)
  // Has to stay below the hooks, since React needs the same hooks in each render.
  if (!state?.running) return null

  const turnOff = async () => {
    // The question closes at once, while the button stays disabled until the call has ended.
    setIsAsking(false)
    setIsBusy(true)
    try {
      // If the call fails, the state is left as it was, so the badge goes on saying that the phone
      // connection is on.
      setState(await window.api.setPhoneEnabled(false))
    } catch (error) {
      console.error('[phone] could not be turned off:', error)
    } finally {
      setIsBusy(false)
    }
  }
  return (
    <div className={styles.badge}>
      <Smartphone size={14} />
      <button
        type="button"
        className={`truncate ${styles.text}`}
        data-stopped={state.tailscale.stopped}
        title="Settings › Phone"
        onClick={() => openSettings('phone')}
      >
        Phone on · {state.tailscale.stopped ? 'Tailscale off' : `${state.connected} connected`}
      </button>
      <IconButton
        size="tiny"
        title="Turn the phone connection off — every phone is cut off"
        aria-label="Turn the phone connection off"
        disabled={isBusy}
        onClick={() => setIsAsking(true)}
      >
        <X size={14} />
      </IconButton>
      {isAsking && (
        <ConfirmationModal
          title="Turn the phone connection off?"
          message={whatIsCutOff(state.connected)}
          confirmText="Turn off"
          isDangerous
          dismissible
          onConfirm={turnOff}
          onCancel={() => setIsAsking(false)}
        />
      )}
    </div>
  )
}

/**
 * One phone and several need different wording: 3 gives “All 3 connected phones will be cut off.”
 * With 0 the text tells what turning off means for later.
 */
function whatIsCutOff(connected: number): string {
  if (connected === 1) return 'The 1 connected phone will be cut off.'
  if (connected > 1) return `All ${connected} connected phones will be cut off.`
  return `No phone is connected now. Phones cannot reach this ${computerWord} until you turn it on again.`
}
