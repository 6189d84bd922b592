/*
 * Shows a template's logo with buttons to choose or remove it, and the reason when the last choice
 * failed. It keeps no logo itself: a picked file goes up through onPick, and the outcome comes
 * back in the props.
 */
import { Image, X } from 'lucide-react'
import { useRef } from 'react'
import { LogoPicture } from '../../session-parts/marks/template-icon'
import { Button } from '../../ui/button'
import { FieldNote } from '../../ui/field'
import styles from './templates.module.css'

interface TemplateLogoFieldProps {
  /**
   * Undefined shows "None" and leaves out the Remove button.
   */
  logo: string | undefined
  /**
   * Disables both buttons, so that no second pick or removal gets in the way of a reading.
   */
  isReading: boolean
  /** Why the last picture can't be had. */
  problem: string | null
  /**
   * The input's accept list is only a hint to the file dialog, so the receiver has to check the
   * kind.
   */
  onPick(file: File): void
  onRemove(): void
}

export function TemplateLogoField({ logo, isReading, problem, onPick, onRemove }: TemplateLogoFieldProps) {
  // The hidden input is rendered in every state, so the button can rely on it.
  const picker = useRef<HTMLInputElement>(null)
  return (
    <div className={styles.part}>
      <span className={styles.label}>Logo (optional)</span>
      <div className={styles.logo}>
        <span>{logo ? <LogoPicture logo={logo} size={16} title="Template logo" /> : 'None'}</span>
        <Button icon={<Image size={14} />} disabled={isReading} onClick={() => picker.current!.click()}>
          {logo ? 'Change image…' : 'Choose image…'}
        </Button>
        {logo && (
          <Button kind="quiet" icon={<X size={14} />} disabled={isReading} onClick={onRemove}>
            Remove
          </Button>
        )}
        <input
          ref={picker}
          type="file"
          hidden
          accept="image/png,image/svg+xml,.png,.svg"
          onChange={({ target }) => {
            // Must be taken before the value is cleared, which empties the list of files.
            const file = target.files?.[0]
            // The same file can be picked again.
            target.value = ''
            if (file) onPick(file)
          }}
        />
      </div>
      {problem ? (
        <FieldNote isProblem>{problem}</FieldNote>
      ) : (
        <FieldNote>
          PNG or SVG. Shown in the sidebar for sessions opened from this template from now on.
        </FieldNote>
      )}
    </div>
  )
}
