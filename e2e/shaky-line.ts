import { connect, createServer, type Server, type Socket } from 'node:net'

/** A line to the phone server that can be held back and cut, as on the way through a tunnel. */
export class ShakyLine {
  private readonly pairs = new Set<{ phone: Socket; mac: Socket }>()
  private state: 'open' | 'muted' | 'held' | 'cut' = 'open'
  /** What waits while the line is held, in its order. */
  private waiting: (() => void)[] = []

  private constructor(
    private readonly server: Server,
    readonly port: number,
    private readonly macPort: number,
    /** In milliseconds, each way. */
    private readonly delay: number,
  ) {
    server.on('connection', phone => this.join(phone))
  }

  static async open(port: number, macPort: number, delay = 0): Promise<ShakyLine> {
    const server = createServer({ noDelay: true })
    await new Promise<void>(resolve => server.listen(port, '127.0.0.1', resolve))
    return new ShakyLine(server, port, macPort, delay)
  }

  /** The Mac hears the phone, which hears nothing. */
  mute(): void {
    this.state = 'muted'
  }

  /** Nothing gets through, and nothing is lost. */
  hold(): void {
    this.state = 'held'
  }

  /** The phone's connections end. What it has sent still reaches the Mac, when the line is restored. */
  cut(): void {
    this.state = 'cut'
    for (const { phone } of this.pairs) phone.destroy()
  }

  restore(): void {
    this.state = 'open'
    for (const pass of this.waiting.splice(0)) pass()
  }

  end(): void {
    this.server.close()
    for (const { phone, mac } of this.pairs) {
      phone.destroy()
      mac.destroy()
    }
  }

  private join(phone: Socket): void {
    if (this.state === 'cut') return void phone.destroy()
    const mac = connect({ port: this.macPort, host: '127.0.0.1', noDelay: true })
    const pair = { phone, mac }
    this.pairs.add(pair)
    this.carry(phone, mac, () => this.state === 'open' || this.state === 'muted')
    this.carry(mac, phone, () => this.state === 'open')
    mac.once('close', () => this.pairs.delete(pair))
  }

  private carry(from: Socket, to: Socket, isOpen: () => boolean): void {
    const pass = (act: () => void) => {
      const arrive = () => {
        if (isOpen()) act()
        else this.waiting.push(act)
      }
      if (this.delay > 0) setTimeout(arrive, this.delay)
      else arrive()
    }
    from.on('error', () => {})
    from.on('data', data => pass(() => void to.write(data)))
    from.once('close', () => pass(() => void to.end()))
  }
}
