/** Also where `crypto.randomUUID` is missing: on pages that came without encryption. */
export function uuidv4(): string {
  const bytes = randomBytes(16)
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  const hex = [...bytes].map(byte => byte.toString(16).padStart(2, '0')).join('')
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

/** Some native hosts have no secure source, and ids only have to differ. */
function randomBytes(count: number): Uint8Array {
  const bytes = new Uint8Array(count)
  return globalThis.crypto?.getRandomValues?.(bytes) ?? bytes.map(() => Math.floor(Math.random() * 256))
}
