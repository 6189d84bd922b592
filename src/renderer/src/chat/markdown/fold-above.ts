import { flushSync } from 'react-dom'

/** Folds what stands above the button. That stays in sight: of the lines that were read, none may be left. */
export function foldAbove(button: Element, fold: () => void): void {
  flushSync(fold)
  button.scrollIntoView({ block: 'nearest' })
}
