/*
 * Draws a gear button that opens the settings, in two sizes with an icon to fit, and gets its
 * tooltip from the hint for the shortcut that toggles them.
 */
import { Settings } from 'lucide-react'
import { useShortcutHint } from '../shortcuts/active-shortcuts'
import { IconButton } from '../ui/button'
import { openSettings } from './open-settings'

interface SettingsButtonProps {
  size?: 'small' | 'medium'
  className?: string
}

export function SettingsButton({ size = 'medium', className }: SettingsButtonProps) {
  const hint = useShortcutHint()
  return (
    <IconButton
      size={size}
      className={className}
      title={hint('Settings', 'toggleSettings', false)}
      aria-label="Settings"
      onClick={() => openSettings()}
    >
      <Settings size={size === 'small' ? 14 : 16} />
    </IconButton>
  )
}
