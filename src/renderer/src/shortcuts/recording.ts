import { useLayoutEffect } from 'react'
import { useKeyLayer } from '../ui/layers/keyboard'

let isOn = false

/** While a new chord is asked for, every key press is an answer, and no shortcut acts. */
export const isRecordingShortcut = () => isOn

/** Hands over every key press for as long as the component is shown. */
export function useShortcutRecorder(record: (press: KeyboardEvent) => void): void {
  useKeyLayer(press => {
    record(press)
    return true
  })
  useLayoutEffect(() => {
    isOn = true
    return () => {
      isOn = false
    }
  }, [])
}
