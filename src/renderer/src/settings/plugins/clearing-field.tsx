/*
 * A controlled text field in which Escape clears the text before the key can reach anything around
 * it.
 */
import type { ComponentProps } from 'react'
import { TextField } from '../../ui/field'
import { CLEARS_ITSELF } from '../../ui/layers/dialog'

interface ClearingFieldProps extends Omit<ComponentProps<typeof TextField>, 'value' | 'onChange'> {
  value: string
  onChange(value: string): void
}

/** Escape empties it first, and only then leaves what it stands on. */
export const ClearingField = ({ value, onChange, ...props }: ClearingFieldProps) => (
  <TextField
    size="small"
    value={value}
    onChange={event => onChange(event.target.value)}
    onKeyDown={event => {
      // While an input method is composing, Escape belongs to it. With an empty value the key
      // travels on, so a second Escape can close what surrounds the field.
      if (event.key !== 'Escape' || event.nativeEvent.isComposing || value === '') return
      event.preventDefault()
      event.stopPropagation()
      onChange('')
    }}
    {...CLEARS_ITSELF}
    {...props}
  />
)
