/*
 * Renders the footer of the settings: the running version, a button for the next step of an update
 * and a line on how it stands. The update is read from the store in update-state, and the buttons
 * change it through the functions there, so its status alone decides what both parts show. Only
 * the version text and whether the help is open are kept here.
 */
import { CircleQuestionMark } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { WEBSITE_URL } from '../../../../shared/website'
import { openAddress } from '../../open-outside'
import { Button, IconButton } from '../../ui/button'
import { Progress, Spinner } from '../../ui/measures'
import { ThirdPartyNotices } from './third-party-notices'
import {
  checkForUpdate,
  downloadUpdate,
  installUpdate,
  type ShownUpdate,
  useShownUpdate,
} from './update-state'
import { UpdateTroubleshooting } from './update-troubleshooting'
import styles from './version-line.module.css'

/**
 * Stays falsy without a website address, and the changelog button is then left out.
 */
const CHANGELOG_URL = WEBSITE_URL && `${WEBSITE_URL}/changelog`

/** Which version runs, and the way to the next one. */
export function VersionLine() {
  const update = useShownUpdate()
  // Empty until the main process answers, and still empty if that fails. The help button, the
  // changelog and the notices wait for it; the update button doesn't.
  const [version, setVersion] = useState('')
  const [isHelpOpen, setIsHelpOpen] = useState(false)
  useEffect(() => {
    window.api.getAppVersion().then(setVersion, error => console.error('[Settings] No version:', error))
  }, [])
  return (
    <footer className={styles.line}>
      <div className={styles.first}>
        {version && (
          <>
            v{version}
            <IconButton size="tiny" title="Update help" onClick={() => setIsHelpOpen(true)}>
              <CircleQuestionMark size={12} />
            </IconButton>
          </>
        )}
        <UpdateAction update={update} />
      </div>
      <UpdateState update={update} />
      {version && (
        <p>
          {CHANGELOG_URL && (
            <>
              <button type="button" onClick={() => openAddress(CHANGELOG_URL)}>
                view changelog
              </button>
              {' · '}
            </>
          )}
          <ThirdPartyNotices />
        </p>
      )}
      {isHelpOpen && (
        <UpdateTroubleshooting
          problem={update.status === 'error' ? update.message : ''}
          onClose={() => setIsHelpOpen(false)}
        />
      )}
    </footer>
  )
}

/**
 * Offers one step at a time: check, then download, then install. While one of them runs, there is
 * nothing to press.
 */
function UpdateAction({ update }: { update: ShownUpdate }) {
  switch (update.status) {
    case 'checking':
      return (
        <span className={styles.checking} role="status">
          <Spinner label="" />
          Checking...
        </span>
      )
    case 'available':
      return <Action onPress={downloadUpdate}>Download v{update.version}</Action>
    case 'ready':
      return <Action onPress={installUpdate}>Install v{update.version}</Action>
    case 'downloading':
    case 'installing':
      return null
    // Idle, not-available and error end up here, so after a failed download the way leads through
    // a new check.
    default:
      return <Action onPress={checkForUpdate}>Check Updates</Action>
  }
}

const Action = ({ onPress, children }: { onPress(): void; children: ReactNode }) => (
  <Button kind="quiet" size="small" className={styles.action} onClick={onPress}>
    {children}
  </Button>
)

function UpdateState({ update }: { update: ShownUpdate }) {
  if (update.status === 'not-available') return <p role="status">Up to date</p>
  // The line itself stays short; the message is in its title and in the help dialog. An empty
  // message becomes undefined, which sets no title at all.
  if (update.status === 'error') {
    return (
      <p className={`truncate ${styles.problem}`} role="alert" title={update.message || undefined}>
        Update error
      </p>
    )
  }
  // The text shows percent as it is, while the bar takes a fraction: 40 gives 40% and 0.4.
  if (update.status !== 'downloading') return null
  return (
    <div className={styles.download}>
      Downloading... {update.percent}%
      <Progress label="Download" value={update.percent / 100} />
    </div>
  )
}
