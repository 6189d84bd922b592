/*
 * Tells whether two cells look the same and turns a look into the escape sequence that sets it.
 * The pen in draw-buffer.ts uses the comparison to skip sequences that would change nothing, and
 * writes a full sequence for each real change.
 */
import type { IBufferCell } from '@xterm/headless'

/** What of a cell makes its look. The emulator describes its next character in the same way. */
export type CellStyle = Omit<IBufferCell, 'getWidth' | 'getChars' | 'getCode'>

export function isSameStyle(a: CellStyle, b: CellStyle): boolean {
  return (
    a.getFgColorMode() === b.getFgColorMode() &&
    a.getFgColor() === b.getFgColor() &&
    a.getBgColorMode() === b.getBgColorMode() &&
    a.getBgColor() === b.getBgColor() &&
    a.isBold() === b.isBold() &&
    a.isDim() === b.isDim() &&
    a.isItalic() === b.isItalic() &&
    a.isUnderline() === b.isUnderline() &&
    a.isBlink() === b.isBlink() &&
    a.isInverse() === b.isInverse() &&
    a.isInvisible() === b.isInvisible() &&
    a.isStrikethrough() === b.isStrikethrough() &&
    a.isOverline() === b.isOverline()
  )
}

/** The sequence that sets this style, whatever was set before. */
export function styleSequence(style: CellStyle): string {
  // The leading 0 clears every attribute and colour, so whatever is off or default needs no code
  // of its own.
  const codes = [0]
  if (style.isBold()) codes.push(1)
  if (style.isDim()) codes.push(2)
  if (style.isItalic()) codes.push(3)
  if (style.isUnderline()) codes.push(4)
  if (style.isBlink()) codes.push(5)
  if (style.isInverse()) codes.push(7)
  if (style.isInvisible()) codes.push(8)
  if (style.isStrikethrough()) codes.push(9)
  if (style.isOverline()) codes.push(53)
  if (!style.isFgDefault()) codes.push(...colorCodes(30, style.isFgRGB(), style.getFgColor()))
  if (!style.isBgDefault()) codes.push(...colorCodes(40, style.isBgRGB(), style.getBgColor()))
  return `\x1b[${codes.join(';')}m`
}

function colorCodes(base: number, isRgb: boolean, color: number): number[] {
  if (isRgb) return [base + 8, 2, (color >> 16) & 255, (color >> 8) & 255, color & 255]
  if (color < 8) return [base + color]
  // Foreground 9 becomes 30 + 60 + 9 - 8 = 91, and 200 becomes 38;5;200. With base 40 the same
  // numbers give 101 and 48;5;200.
  return color < 16 ? [base + 60 + color - 8] : [base + 8, 5, color]
}
