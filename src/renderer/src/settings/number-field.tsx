import { useState } from 'react'
import { TextField } from '../ui/field'

interface NumberFieldProps {
  label: string
  value: number
  min: number
  max: number
  /** Takes the place of what is no number. */
  fallback: number
  onChange(value: number): void
}

/** A whole number within bounds. While it is typed the field shows it as it is typed. */
export function NumberField({ label, value, min, max, fallback, onChange }: NumberFieldProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const type = (text: string) => {
    setTyped(text)
    const number = Number.parseInt(text, 10) || fallback
    onChange(Math.min(Math.max(number, min), max))
  }
  return (
    <TextField
      type="number"
      size="small"
      aria-label={label}
      min={min}
      max={max}
      value={typed ?? value}
      style={{ width: 64, fontVariantNumeric: 'tabular-nums' }}
      onChange={event => type(event.target.value)}
      onBlur={() => setTyped(null)}
    />
  )
}
