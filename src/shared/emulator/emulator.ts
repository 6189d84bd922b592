/**
 * What we use of a terminal emulator, in a page and without one. Written as structure, so that this side needs
 * neither of the two packages.
 */
export interface Emulator {
  readonly cols: number
  readonly rows: number
  readonly buffer: { readonly active: EmulatorBuffer }
  resize(cols: number, rows: number): void
}

interface EmulatorBuffer {
  readonly type: 'normal' | 'alternate'
  /** Lines of history above the screen: the index of the first screen row. */
  readonly baseY: number
  /** History and screen together. */
  readonly length: number
  getLine(index: number): EmulatorLine | undefined
}

export interface EmulatorLine {
  translateToString(trimRight?: boolean): string
}

/** The text of a screen row, counted from 0 at the top. */
export function screenRowText(emulator: Emulator, row: number): string {
  const { active } = emulator.buffer
  return active.getLine(active.baseY + row)?.translateToString(true) ?? ''
}
