import { Button } from '../../ui/button'
import { openWebAddress } from '../open-web-address'
import { Sheet, SheetButtons, SheetTitle } from '../sheets/sheet'
import styles from './doc-sheets.module.css'

/** A document can't open a link by itself: the person sees first where it leads. */
export function DocLinkSheet({ url, onCancel }: { url: string; onCancel(): void }) {
  const open = () => {
    openWebAddress(url)
    onCancel()
  }
  return (
    <Sheet label="Open this link" onClose={onCancel} head={<SheetTitle>Open this link</SheetTitle>}>
      <p className={styles.address}>{url}</p>
      <SheetButtons>
        <Button onClick={onCancel}>Cancel</Button>
        <Button kind="primary" data-autofocus onClick={open}>
          Open link
        </Button>
      </SheetButtons>
    </Sheet>
  )
}
