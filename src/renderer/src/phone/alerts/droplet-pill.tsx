/*
 * Shows a droplet as a pill that can be opened or dismissed, and closes it after six seconds.
 * While room is tight it draws nothing and runs no timer, so the droplet waits with its full time
 * ahead of it.
 */
import { X } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { IconButton } from '../../ui/button'
import { StatusDot } from '../../ui/marks/status-dot'
import { useTight } from '../app/use-tight'
import styles from './droplet-pill.module.css'
import type { Droplet } from './notices'

const DROPLET_HOLD_MS = 6000

interface DropletPillProps {
  droplet: Droplet
  onOpen(): void
  onClose(): void
}

/** Says that another session wants the person, once it covers nothing that they read. A tap leads there. */
export function DropletPill({ droplet, onOpen, onClose }: DropletPillProps) {
  const { name, kind, detail } = droplet
  const isTight = useTight()
  // Calls the newest `onClose` without being a dependency of the effect, so a parent that passes a
  // new function at each render doesn't start the time again.
  const close = useEffectEvent(onClose)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new one begins its time anew
  useEffect(() => {
    // When room gets tight, the cleanup has stopped the running timer; six full seconds begin once
    // there is room.
    if (isTight) return
    const timer = setTimeout(() => close(), DROPLET_HOLD_MS)
    return () => clearTimeout(timer)
  }, [droplet, isTight])
  if (isTight) return null
  const isWaiting = kind === 'waiting'
  return (
    <div className={styles.pill} role="status" data-droplet>
      <button type="button" className={styles.open} onClick={onOpen}>
        <StatusDot state={isWaiting ? 'waiting' : 'idle'} title="" ring={isWaiting} />
        <span className={styles.text}>
          <span className={styles.line}>
            <strong className="truncate">{name}</strong>
            <span data-state={kind}>{isWaiting ? 'needs you' : 'finished'}</span>
          </span>
          {detail && <span className={`truncate ${styles.detail}`}>{detail}</span>}
        </span>
      </button>
      <IconButton title="Dismiss" onClick={onClose}>
        <X size={20} />
      </IconButton>
    </div>
  )
}
