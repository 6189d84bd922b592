import { errorWords } from '../../../shared/text/error-words'
import { returnFocusToSession } from './session-view/input-focus'

export interface MessageBoxOptions {
  type: 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that Enter presses. */
  defaultId?: number
  /** What closing the box stands for. */
  cancelId?: number
}

/** Asks outside the page. Answers the index of the button that was pressed. */
export async function showMessageBox(options: MessageBoxOptions): Promise<number> {
  const { response } = await window.api.showMessageBox(options)
  // What had the keyboard before may be gone, such as the prompt whose wish could not be fulfilled.
  returnFocusToSession()
  return response
}

/** Tells the person that something they asked for did not happen, and why. */
export async function showFailure(title: string, error: unknown): Promise<void> {
  await showMessageBox({ type: 'error', title, message: errorWords(error), buttons: ['OK'] })
}
