import { createContext, type ReactNode, useContext, useState } from 'react'

/** By the place of each fold: its session, turn, block and row. */
const choices = new Map<string, boolean>()

const FoldPlace = createContext<string | null>(null)

interface FoldsInProps {
  part: string | number
  children: ReactNode
}

/** The folds within a part of a chat, which tells them from those of all others. */
export function FoldsIn({ part, children }: FoldsInProps) {
  const outer = useContext(FoldPlace)
  return <FoldPlace value={outer === null ? String(part) : `${outer}/${part}`}>{children}</FoldPlace>
}

/** Whoever comes back to a chat finds open what they had opened, and so the line that they read where it was. */
export function useKeptFold(startsOpen = false): [isOpen: boolean, toggle: () => void] {
  const place = useContext(FoldPlace)
  const [chosen, setChosen] = useState(() => (place === null ? undefined : choices.get(place)))
  const isOpen = chosen ?? startsOpen
  const toggle = () => {
    setChosen(!isOpen)
    if (place === null) return
    choices.set(place, !isOpen)
    // Opened again, it begins with all of its rows folded.
    for (const inner of choices.keys()) if (inner.startsWith(`${place}/`)) choices.delete(inner)
  }
  return [isOpen, toggle]
}
