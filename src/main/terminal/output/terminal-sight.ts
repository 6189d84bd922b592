/** Asks the terminal for its state, its colours or its size, or sets off an answer otherwise: a program may wait for that. */
const QUESTION = /\x05|\x1b(?:\[[\d;?>=]*(?:[cn]|\$p)|\[>\d*q|\[\?u|\[(?:1[1-9]|2[01])t|\][\d;]*\?|P[$+]q)/

/** Knows which terminals each window shows. */
export class TerminalSight {
  private readonly shown = new Map<number, ReadonlySet<string>>()

  /** What can be seen in a window, by its page's id. */
  set(pageId: number, ids: readonly string[]): void {
    this.shown.set(pageId, new Set(ids))
  }

  forget(pageId: number): void {
    this.shown.delete(pageId)
  }

  /** Tells in which pages this output of a terminal may come later: nobody sees it there, and it asks for nothing. */
  canRest(id: string, texts: readonly string[]): (pageId: number) => boolean {
    const isHurried = QUESTION.test(texts.join(''))
    return pageId => !isHurried && this.shown.get(pageId)?.has(id) === false
  }
}
