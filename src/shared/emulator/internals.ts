/**
 * The few things that the emulator keeps to itself and that we need all the same. This is the only place that
 * reaches for them: check it when the emulator's version changes.
 */
export interface EmulatorInternals {
  /** The buffer that is on the screen. The cursor's row may be set. */
  buffer: { x: number; y: number; scrollTop: number; scrollBottom: number }
  cursorHidden: boolean
  /** How mouse events are written to the program: "DEFAULT", "SGR" or "SGR_PIXELS". */
  mouseEncoding: string
}

interface Core {
  buffers?: { active?: Partial<EmulatorInternals['buffer']> }
  coreService?: { isCursorHidden?: boolean }
  coreMouseService?: { activeEncoding?: string }
}

/** Null when the emulator is built otherwise than we know it. */
export function emulatorInternals(emulator: object): EmulatorInternals | null {
  const core = (emulator as { _core?: Core })._core
  const buffer = core?.buffers?.active
  if (!buffer || !hasNumbers(buffer)) return null
  return {
    buffer,
    cursorHidden: core.coreService?.isCursorHidden === true,
    mouseEncoding: core.coreMouseService?.activeEncoding ?? 'DEFAULT',
  }
}

function hasNumbers(buffer: Partial<EmulatorInternals['buffer']>): buffer is EmulatorInternals['buffer'] {
  return [buffer.x, buffer.y, buffer.scrollTop, buffer.scrollBottom].every(value => typeof value === 'number')
}
