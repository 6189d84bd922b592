import { type WidthProvider, widthProvider } from './internals'

/** Beyond the last character that is shown as an emoji by itself. */
const TABLE_LENGTH = 0x1fb00

const VARIATION_SELECTOR = 0xfe0f
const JOINER = 0x200d

/** What a character can become together with the next one, or with the one before. */
const EMOJI = 1
const TAKES_SKIN_TONE = 2
const SKIN_TONE = 4
const FLAG_LETTER = 8
/** An emoji and a joiner, which wait for another emoji. */
const OPEN = 16

/** The emulator's own way to note a character: its kind, its cells, and whether it shares those of the one before. */
const properties = (kind: number, cells: number, isJoined = false) =>
  (kind << 3) | (cells << 1) | Number(isJoined)
const kindOf = (noted: number) => noted >> 3
const cellsOf = (noted: number) => (noted >> 1) & 3

interface WidthAwareEmulator {
  readonly unicode: { register(provider: never): void; activeVersion: string }
}

/** What was asked for so far, for all emulators. */
const known = new Uint8Array(TABLE_LENGTH)
const IS_KNOWN = 0x80

/**
 * Makes emoji two cells wide, also those of several characters, as agents count them. By itself the emulator goes by a
 * Unicode that had none, and whatever follows one in a row stands some cells off.
 */
export function countEmojiAsWide(emulator: WidthAwareEmulator): void {
  const base = widthProvider(emulator)
  if (!base) return
  const ownProperties = (character: number) => {
    if (character >= TABLE_LENGTH) return properties(0, base.wcwidth(character))
    if (known[character] === 0) known[character] = propertiesOf(character, base) | IS_KNOWN
    return known[character]! & ~IS_KNOWN
  }
  const provider: WidthProvider = {
    version: 'emoji',
    wcwidth: character => cellsOf(ownProperties(character)),
    charProperties(character, preceding) {
      const own = ownProperties(character)
      return cellsOf(preceding) === 0 ? own : (joined(character, own, preceding) ?? own)
    },
  }
  emulator.unicode.register(provider as never)
  emulator.unicode.activeVersion = provider.version
}

/** The two characters as one; null when the second stands for itself. */
function joined(character: number, own: number, preceding: number): number | null {
  const kind = kindOf(own)
  const before = kindOf(preceding)
  if (cellsOf(own) === 0) {
    if (character === VARIATION_SELECTOR && before & EMOJI) return properties(before, 2, true)
    return properties(character === JOINER && before & EMOJI ? OPEN : before, cellsOf(preceding), true)
  }
  if (kind === 0) return null
  if (kind & EMOJI && before & OPEN) return properties(kind, 2, true)
  if (kind & SKIN_TONE && before & TAKES_SKIN_TONE) return properties(EMOJI, 2, true)
  return kind & FLAG_LETTER && before & FLAG_LETTER ? properties(0, 2, true) : null
}

function propertiesOf(character: number, base: WidthProvider): number {
  const text = String.fromCodePoint(character)
  if (/[\u{1f1e6}-\u{1f1ff}]/u.test(text)) return properties(FLAG_LETTER, 1)
  const cells = /\p{Emoji_Presentation}/u.test(text) ? 2 : base.wcwidth(character)
  const kind =
    (/\p{Emoji}/u.test(text) ? EMOJI : 0) |
    (/\p{Emoji_Modifier_Base}/u.test(text) ? TAKES_SKIN_TONE : 0) |
    (/\p{Emoji_Modifier}/u.test(text) ? SKIN_TONE : 0)
  return properties(kind, cells)
}
