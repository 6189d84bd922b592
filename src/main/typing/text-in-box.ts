import type { AgentKind } from '../../shared/agents'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import type { InputBoxReading } from '../agent-programs/screen/input-box'

/** So much of a text is looked for in the box. */
const HEAD_CHARACTERS = 16
/** What agents show in place of a long paste or a picture, such as "[Pasted text #1 +12 lines]". */
const PASTE_PLACEHOLDER = /\[(?:Pasted [^\]]+|Image \d+)\]/g

/** Follows a text through an agent's input box. Made before it is typed. */
export class TextInBox {
  private readonly head: string
  /** What the box holds once the text is typed. */
  private readonly expected: string
  /** The end of that, with all lines of the text. */
  private readonly end: string
  private readonly before: string
  private readonly wasDrawn: boolean
  private readonly readsFirstLine: boolean
  private readonly placeholdersBefore: number

  constructor(
    text: string,
    agent: AgentKind | null,
    private readonly read: () => InputBoxReading | null,
  ) {
    this.before = read()?.typed ?? ''
    this.wasDrawn = this.isDrawn()
    this.readsFirstLine = agent !== null && AGENT_PROGRAMS[agent].readsFirstLine === true
    this.head = headOf(text, agent)
    this.expected = whatShows(this.before + shownPart(text, agent))
    this.end = whatShows(this.before + text).slice(-HEAD_CHARACTERS)
    this.placeholdersBefore = countPlaceholders(this.before)
  }

  /** Whether the agent has a box in which texts show. One that was there before is only being drawn anew. */
  isKnown(): boolean {
    return this.wasDrawn || this.isDrawn()
  }

  /** Whether a text would show now. */
  isDrawn(): boolean {
    const box = this.read()
    return box !== null && (!box.clipped || box.typed !== '')
  }

  /** The box holds something of the text. An agent that is slow has drawn only its beginning. */
  holdsAny(): boolean {
    return this.isThere() || this.fillsBox()
  }

  /** The text still stands in the box, as it is or folded. Without a box it doesn't. */
  isThere(): boolean {
    const { typed = '', clipped = false } = this.read() ?? {}
    const isShown = clipped
      ? typed !== '' && whatShows(typed).endsWith(this.end)
      : this.head !== '' && whatShows(typed).includes(this.head)
    return isShown || this.isFolded(typed)
  }

  /** The box holds just what it held before the text. */
  isUntouched(): boolean {
    // With a long text before it, the first line may be full.
    if (this.readsFirstLine && this.before !== '') return false
    return this.expected !== whatShows(this.before) && this.read()?.typed === this.before
  }

  /** The box holds a text that neither is this one nor stood there before. */
  holdsOther(): boolean {
    const typed = this.read()?.typed ?? ''
    return typed !== '' && typed !== this.before && !this.holdsAny()
  }

  /** The box shows this text and nothing else, so the words of a question on the screen may be the text's own. */
  fillsBox(): boolean {
    const typed = this.read()?.typed ?? ''
    return typed !== '' && (this.expected.startsWith(whatShows(typed)) || this.isFolded(typed))
  }

  /** The box shows this text, and something behind it. */
  isFollowed(): boolean {
    const typed = whatShows(this.read()?.typed ?? '')
    return typed.length > this.expected.length && typed.startsWith(this.expected)
  }

  private isFolded(typed: string): boolean {
    return countPlaceholders(typed) > this.placeholdersBefore
  }
}

/** The beginning of a text as a box shows it. */
export function headOf(text: string, agent: AgentKind | null): string {
  return whatShows(shownPart(text, agent).trim().replace(/\s+/g, ' ').slice(0, HEAD_CHARACTERS))
}

function shownPart(text: string, agent: AgentKind | null): string {
  return agent && AGENT_PROGRAMS[agent].readsFirstLine ? text.split('\n', 1)[0]! : text
}

export function countPlaceholders(typed: string): number {
  return typed.match(PASTE_PLACEHOLDER)?.length ?? 0
}

/** Boxes break their rows where they like, also inside words, and terminals drop what has no width. */
export function whatShows(text: string): string {
  return text.normalize('NFD').replace(/[\s\p{M}\p{Cf}\p{Cs}]+/gu, '')
}
