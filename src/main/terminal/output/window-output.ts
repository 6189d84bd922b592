/** The way from the terminals to the windows. */
export interface WindowOutput {
  /**
   * Sends a batch of a terminal's output, in the pieces it came in, to every open window.
   *
   * Call `taken` once all of them have room for more: at best when the emulator in the page has parsed it, at the
   * latest when the window is gone, and at once when none is open. The program in the terminal waits while too much
   * is not taken yet, so a `taken` that never comes stops it.
   */
  terminalData(id: string, texts: string[], taken: () => void): void
  /** Tells every view of the terminal to clear itself. */
  terminalClear(id: string): void
}
