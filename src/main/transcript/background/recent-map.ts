/** A map that keeps only what was set last, so that it never outgrows its limit. */
export class RecentMap<Value> extends Map<string, Value> {
  constructor(private readonly limit: number) {
    super()
  }

  override set(key: string, value: Value): this {
    this.delete(key)
    super.set(key, value)
    if (this.size > this.limit) this.delete(this.keys().next().value!)
    return this
  }
}
