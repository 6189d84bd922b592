import { type WidthProvider, widthProvider } from './internals'

/** Beyond the last character that is shown as an emoji by itself. */
const TABLE_LENGTH = 0x1fb00
const EMOJI = /\p{Emoji_Presentation}/u
/** Two of these make a flag, which is as wide as any other emoji. */
const FLAG_LETTER = /[\u{1f1e6}-\u{1f1ff}]/u

interface WidthAwareEmulator {
  readonly unicode: { register(provider: never): void; activeVersion: string }
}

let widths: Uint8Array | undefined

/**
 * Makes emoji two cells wide, as shells and agents count them. By itself the emulator goes by a Unicode that had
 * none, and whatever follows one in a row stands a cell too far to the left.
 */
export function countEmojiAsWide(emulator: WidthAwareEmulator): void {
  const base = widthProvider(emulator)
  if (!base) return
  widths ??= Uint8Array.from({ length: TABLE_LENGTH }, (_, character) => widthOf(character, base))
  const table = widths
  const wcwidth = (character: number) =>
    character < TABLE_LENGTH ? table[character]! : base.wcwidth(character)
  const provider: WidthProvider = {
    version: 'emoji',
    wcwidth,
    charProperties(character, preceding) {
      const width = wcwidth(character)
      return width === 0 ? base.charProperties(character, preceding) : width << 1
    },
  }
  emulator.unicode.register(provider as never)
  emulator.unicode.activeVersion = provider.version
}

function widthOf(character: number, base: WidthProvider): number {
  const text = String.fromCodePoint(character)
  return EMOJI.test(text) && !FLAG_LETTER.test(text) ? 2 : base.wcwidth(character)
}
