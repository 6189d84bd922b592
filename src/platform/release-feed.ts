import { sign, verify } from 'node:crypto'

/** One built application for one system. */
export interface ReleaseArchive {
  /** Absolute, or relative to the feed's own address. */
  url: string
  size: number
  sha256: string
  /** Ed25519 over `signedText`, in base64. */
  signature: string
}

/** The newest release, as the feed's one JSON document names it. */
export interface Release {
  version: string
  /** By system, for example "darwin-arm64". */
  archives: Record<string, ReleaseArchive>
}

export function parseRelease(document: unknown): Release {
  const { version, archives } = (document ?? {}) as Partial<Release>
  if (typeof version !== 'string' || !/^\d[\w.+-]{0,63}$/.test(version)) {
    throw new Error('The release feed names no version')
  }
  const isWhole = (archive: ReleaseArchive) =>
    typeof archive?.url === 'string' &&
    Number.isSafeInteger(archive.size) &&
    archive.size > 0 &&
    /^[0-9a-f]{64}$/.test(archive.sha256) &&
    typeof archive.signature === 'string'
  if (typeof archives !== 'object' || !archives || !Object.values(archives).every(isWhole)) {
    throw new Error('The release feed does not describe its archives')
  }
  return { version, archives }
}

/** A feed may have gone back to an older release. Nobody is led there. */
export const isNewer = (version: string, running: string) =>
  version.localeCompare(running, undefined, { numeric: true }) > 0

/** The signature covers version and system too, so that no old or foreign build can pass for a new one. */
function signedText(version: string, system: string, sha256: string): Buffer {
  return Buffer.from(`orvane ${version} ${system} ${sha256}`)
}

export function signArchive(version: string, system: string, sha256: string, privateKey: string): string {
  return sign(null, signedText(version, system, sha256), privateKey).toString('base64')
}

export function isSigned(release: Release, system: string, publicKey: string): boolean {
  const archive = release.archives[system]
  if (!archive) return false
  const text = signedText(release.version, system, archive.sha256)
  return verify(null, text, publicKey, Buffer.from(archive.signature, 'base64'))
}
