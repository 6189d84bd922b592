import { type ComponentProps, useEffect, useState } from 'react'
import { Button } from './button'
import { useOnePress } from './one-press'

interface SureButtonProps extends Omit<ComponentProps<typeof Button>, 'onClick'> {
  /** What it says after the first press. */
  question: string
  /** So long the second press may take. Without a limit, it has time until the keyboard goes elsewhere. */
  withinMs?: number
  onAsk?(): void
  onSure(): void
}

/** For what can't be taken back: the first press only asks whether it was meant. */
export function SureButton({ question, withinMs, onAsk, onSure, kind, children, ...props }: SureButtonProps) {
  const [isAsking, setIsAsking] = useState(false)
  const onePress = useOnePress<HTMLButtonElement>(isAsking)
  useEffect(() => {
    if (!isAsking || withinMs === undefined) return
    const timer = setTimeout(setIsAsking, withinMs, false)
    return () => clearTimeout(timer)
  }, [isAsking, withinMs])
  const press = () => {
    setIsAsking(!isAsking)
    if (isAsking) onSure()
    else onAsk?.()
  }
  return (
    <Button
      size="small"
      {...props}
      {...onePress}
      kind={isAsking ? 'danger' : kind}
      onClick={press}
      onBlur={() => withinMs === undefined && setIsAsking(false)}
    >
      {isAsking ? question : children}
    </Button>
  )
}
