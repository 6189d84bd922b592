import type { Socket } from 'node:net'

/** Far fewer than the computer has to give. */
const MOST = 400

/**
 * The connections over which nobody asks who was let in. When there are too many, the one goes that was quiet for longest, so that
 * they never take the place of the person's own phone. Tailscale sends what several people ask over one connection.
 */
export class Strangers {
  private readonly connections = new Set<Socket>()

  /** Somebody connects, or asks for something. */
  came(connection: Socket): void {
    this.connections.delete(connection)
    if (connection.destroyed) return
    const [quietest] = this.connections
    if (quietest && this.connections.size >= MOST) {
      this.connections.delete(quietest)
      quietest.destroy()
    }
    this.connections.add(connection)
  }

  has(connection: Socket): boolean {
    return this.connections.has(connection)
  }

  /** It has ended, or what is asked there comes from who was let in. */
  forget(connection: Socket): void {
    this.connections.delete(connection)
  }
}
