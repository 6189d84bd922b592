/*
 * Shows a link-like button that opens a dialog with the third-party notices. The text is fetched
 * when the dialog appears, and a failure is shown in the same place as the text would be.
 */
import { X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { IconButton } from '../../ui/button'
import { Dialog, DialogTitle } from '../../ui/layers/dialog'
import styles from './version-dialogs.module.css'

/** Leads to who else's work Orvane is made of, and under which licences. */
export function ThirdPartyNotices() {
  // The dialog exists only while this is true, so each opening reads the notices anew.
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setIsOpen(true)}>
        licenses
      </button>
      {isOpen && <Notices onClose={() => setIsOpen(false)} />}
    </>
  )
}

function Notices({ onClose }: { onClose(): void }) {
  // Stays empty until the reading has ended.
  const [text, setText] = useState('')
  useEffect(() => {
    readNotices().then(setText, error => setText(`The notices could not be read: ${error.message}`))
  }, [])
  return (
    <Dialog label="Third-party notices" width={672} className={styles.notices} onDismiss={onClose}>
      <header className={styles.head}>
        <DialogTitle>Third-party notices</DialogTitle>
        <IconButton title="Close" onClick={onClose}>
          <X size={16} />
        </IconButton>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: keys scroll it */}
      <pre tabIndex={0} data-autofocus>
        {text}
      </pre>
    </Dialog>
  )
}

/** The build puts them together from what it built in. */
async function readNotices(): Promise<string> {
  const answer = await fetch('/notices.txt')
  // A server may answer an unknown path with an HTML page and a good status, so the status alone
  // doesn't prove that these are the notices.
  const isText = answer.headers.get('content-type')?.startsWith('text/plain')
  // Completes the sentence that Notices begins.
  if (!answer.ok || !isText) throw new Error('they are made with a build, and lie beside its pages.')
  return answer.text()
}
