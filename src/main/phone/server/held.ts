/** What phones hold open, such as downloads, to be ended together with their access. */
export class Held {
  private readonly entries = new Set<{ owner: string; end: () => void }>()

  /** Answers what to call once it has ended by itself. */
  add(owner: string, end: () => void): () => void {
    const entry = { owner, end }
    this.entries.add(entry)
    return () => void this.entries.delete(entry)
  }

  end(isOwner: (owner: string) => boolean = () => true): void {
    for (const entry of this.entries) {
      if (!isOwner(entry.owner)) continue
      this.entries.delete(entry)
      entry.end()
    }
  }
}
