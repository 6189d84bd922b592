import { type ChangeEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import { TextField } from '../ui/field'

interface NumberFieldProps {
  label: string
  value: number
  min: number
  max?: number
  step?: number
  /** In pixels. */
  width?: number | '100%'
  /** Takes the place of what is no number. */
  fallback: number
  onChange(value: number): void
}

/**
 * A whole number within bounds. While it is typed the field shows it as it is typed. An emptied field shows what takes the
 * place of nothing, and that gives way to what is typed next.
 */
export function NumberField({
  label,
  value,
  min,
  max = Number.MAX_SAFE_INTEGER,
  step,
  width = 64,
  fallback,
  onChange,
}: NumberFieldProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const type = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const number = Number.parseInt(target.value, 10)
    flushSync(() => {
      setTyped(number ? target.value : null)
      onChange(Math.min(Math.max(number || fallback, min), max))
    })
    if (!number) target.select()
  }
  return (
    <TextField
      type="number"
      size="small"
      aria-label={label}
      min={min}
      max={max}
      step={step}
      value={typed ?? value}
      style={{ width, fontVariantNumeric: 'tabular-nums' }}
      onChange={type}
      onBlur={() => setTyped(null)}
    />
  )
}
