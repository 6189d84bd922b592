import { generateKeyPairSync } from 'node:crypto'
import { existsSync } from 'node:fs'
import { SafeFile } from '../../../platform/safe-file'
import { parseRecord } from '../../disk/json-record'

const MALFORMED =
  'The alert key file (vapid.json) is malformed; restore it, or delete it and turn Alerts on again on every phone.'

export interface VapidKeys {
  publicKey: string
  privateKey: string
}

/** The pair that signs alerts. Every phone subscribes with its public half, so it is made once and never replaced. */
export class PushKeys {
  private keys: VapidKeys | undefined

  constructor(private readonly path: string) {}

  /** Fails with a sentence for the person. */
  read(): VapidKeys {
    this.keys ??= existsSync(this.path) ? this.readFile() : this.make()
    return this.keys
  }

  /** Why alerts can't go out. */
  problem(): string | null {
    if (this.keys || !existsSync(this.path)) return null
    try {
      this.read()
      return null
    } catch (error) {
      return (error as Error).message
    }
  }

  private readFile(): VapidKeys {
    const record = parseRecord(this.file().read() ?? '')
    const { publicKey, privateKey } = record ?? {}
    if (typeof publicKey !== 'string' || typeof privateKey !== 'string') throw new Error(MALFORMED)
    return { publicKey, privateKey }
  }

  private make(): VapidKeys {
    const keys = newKeys()
    this.file().write(JSON.stringify(keys, null, 2))
    return keys
  }

  private file(): SafeFile {
    return new SafeFile(this.path)
  }
}

/** The public half as a point of the curve, the private one as a number, as browsers and push services write them. */
function newKeys(): VapidKeys {
  const {
    x = '',
    y = '',
    d = '',
  } = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({
    format: 'jwk',
  })
  const point = Buffer.concat([Buffer.from([4]), Buffer.from(x, 'base64url'), Buffer.from(y, 'base64url')])
  return { publicKey: point.toString('base64url'), privateKey: d }
}
