import { randomBytes } from 'node:crypto'
import type { RecordStore } from '../../records/store'

const TOKEN_BYTES = 24

/** What clients of the control API show. It lasts across restarts, until the person asks for another one. */
export class ControlApiToken {
  constructor(private readonly store: RecordStore) {}

  read(): string {
    return this.store.get('controlApiToken') || this.renew()
  }

  renew(): string {
    const token = randomBytes(TOKEN_BYTES).toString('base64url')
    this.store.set('controlApiToken', token)
    return token
  }
}
