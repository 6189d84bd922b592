import type { PhoneConnection } from '../../../shared/phone/state'

export type Visit = Pick<PhoneConnection, 'label' | 'kind' | 'route' | 'browser' | 'role'>

/** The phones that are there now: those with an open socket, and those that asked for something lately. */
export class PhoneConnections {
  private readonly visits = new Map<string, Visit & { since: number; at: number }>()
  private readonly sockets = new Map<string, number>()

  constructor(private readonly windowMs: number) {}

  /** Answers whether the phone has just come. */
  seen(key: string, visit: Visit, now: number): boolean {
    const wasThere = this.isConnected(key, now)
    const since = wasThere ? (this.visits.get(key)?.since ?? now) : now
    this.visits.set(key, { ...visit, since, at: now })
    return !wasThere
  }

  opened(key: string): void {
    this.sockets.set(key, (this.sockets.get(key) ?? 0) + 1)
  }

  /** The phone stays listed for another while. */
  closed(key: string, now: number): void {
    const left = (this.sockets.get(key) ?? 0) - 1
    if (left > 0) this.sockets.set(key, left)
    else this.sockets.delete(key)
    const visit = this.visits.get(key)
    if (visit) visit.at = now
  }

  isConnected(key: string, now: number): boolean {
    const visit = this.visits.get(key)
    return this.sockets.has(key) || (visit !== undefined && now - visit.at <= this.windowMs)
  }

  /** Those that came first stand first. */
  list(now: number): PhoneConnection[] {
    for (const key of this.visits.keys()) if (!this.isConnected(key, now)) this.visits.delete(key)
    return [...this.visits]
      .toSorted(([, one], [, other]) => one.since - other.since)
      .map(([key, { since, at, ...visit }]) => ({
        key,
        ...visit,
        since: new Date(since).toISOString(),
        lastSeen: new Date(at).toISOString(),
        live: this.sockets.has(key),
      }))
  }

  forget(matches: (key: string) => boolean): void {
    for (const key of this.visits.keys()) if (matches(key)) this.visits.delete(key)
  }

  clear(): void {
    this.visits.clear()
    this.sockets.clear()
  }
}
