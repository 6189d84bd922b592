/*
 * Shows a dialog with the causes to look into when an update fails, below the last error if there
 * is one. It keeps no state: the parent passes the problem in and decides through onClose when the
 * dialog goes away.
 */
import { X } from 'lucide-react'
import { ISSUES_URL } from '../../../../shared/website'
import { openAddress } from '../../open-outside'
import { IconButton } from '../../ui/button'
import { Dialog, DialogText, DialogTitle } from '../../ui/layers/dialog'
import { isMac } from '../../ui/mac'
import styles from './version-dialogs.module.css'

/**
 * The texts are chosen by platform once, when the module loads. The titles serve as React keys, so
 * they must differ, and the numbers shown follow the order here.
 */
const CAUSES = [
  {
    title: 'App Location',
    text: isMac
      ? "App must be in /Applications folder. If you run directly from DMG, updates won't work. Drag the app to Applications first."
      : 'Orvane must lie in a folder that you may change, because a new version takes the place of the old one there.',
  },
  {
    title: 'Firewall Settings',
    text: isMac
      ? 'System Settings → Network → Firewall. Make sure Orvane is not blocked.'
      : 'Make sure your firewall lets Orvane reach the internet.',
  },
  { title: 'Network', text: 'Check internet connection. VPN or proxy may interfere with updates.' },
]

interface UpdateTroubleshootingProps {
  /** Of the last update; may be empty. */
  problem: string
  /**
   * Called by the close button as well as by the dialog's own dismissal.
   */
  onClose(): void
}

export const UpdateTroubleshooting = ({ problem, onClose }: UpdateTroubleshootingProps) => (
  <Dialog label="Update Troubleshooting" width={560} className={styles.dialog} onDismiss={onClose}>
    <header className={styles.head}>
      <DialogTitle>Update Troubleshooting</DialogTitle>
      <IconButton title="Close" onClick={onClose}>
        <X size={16} />
      </IconButton>
    </header>
    {problem && <p className={styles.problem}>Error: {problem}</p>}
    <DialogText>If update fails, check:</DialogText>
    {CAUSES.map(({ title, text }, index) => (
      <div key={title}>
        <h3>
          {index + 1}. {title}
        </h3>
        <DialogText>{text}</DialogText>
      </div>
    ))}
    {ISSUES_URL && (
      <p className={styles.issues}>
        Still having issues? Open an issue:{' '}
        <button type="button" onClick={() => openAddress(ISSUES_URL!)}>
          {ISSUES_URL.replace('https://', '')}
        </button>
      </p>
    )}
  </Dialog>
)
