/**
 * The few things that the emulator keeps to itself and that we need all the same. This is the only place that
 * reaches for them: check it when the emulator's version changes.
 */
export interface EmulatorInternals {
  /** The buffer that is on the screen. The cursor's row may be set. */
  buffer: { x: number; y: number; scrollTop: number; scrollBottom: number }
  /** The look of the next character. */
  style: unknown
  cursorHidden: boolean
  /** How mouse events are written to the program: "DEFAULT", "SGR" or "SGR_PIXELS". */
  mouseEncoding: string
}

interface Core {
  buffers?: { active?: Partial<EmulatorInternals['buffer']> }
  coreService?: { isCursorHidden?: boolean }
  coreMouseService?: { activeEncoding?: string }
  _inputHandler?: { _curAttrData?: unknown; _parser?: { reset(): void } }
  _writeBuffer?: { _action?: (...args: unknown[]) => unknown }
}

/** Null when the emulator is built otherwise than we know it. */
export function emulatorInternals(emulator: object): EmulatorInternals | null {
  const core = coreOf(emulator)
  const buffer = core?.buffers?.active
  if (!buffer || !hasNumbers(buffer)) return null
  return {
    buffer,
    style: core._inputHandler?._curAttrData,
    cursorHidden: core.coreService?.isCursorHidden === true,
    mouseEncoding: core.coreMouseService?.activeEncoding ?? 'DEFAULT',
  }
}

/**
 * Lets an emulator go on after a fault of its own: a few rare sequences make it throw while it parses. It would take
 * in nothing more then, and outside a page the error would end the process. What is lost is the rest of one write.
 */
export function surviveFaults(emulator: object, report: (error: unknown) => void): void {
  const core = coreOf(emulator)
  const writes = core?._writeBuffer
  const parse = writes?._action
  if (!writes || !parse) return
  writes._action = (...args) => {
    try {
      return parse(...args)
    } catch (error) {
      core?._inputHandler?._parser?.reset()
      report(error)
    }
  }
}

function coreOf(emulator: object): Core | undefined {
  return (emulator as { _core?: Core })._core
}

function hasNumbers(buffer: Partial<EmulatorInternals['buffer']>): buffer is EmulatorInternals['buffer'] {
  return [buffer.x, buffer.y, buffer.scrollTop, buffer.scrollBottom].every(value => typeof value === 'number')
}
