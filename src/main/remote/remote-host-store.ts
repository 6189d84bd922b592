import type { RemoteHost } from '../../shared/remote/hosts'

/** The machines that sessions can run on. None can be saved yet. */
export class RemoteHostStore {
  list(): RemoteHost[] {
    return []
  }
}
