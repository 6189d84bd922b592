import type { ChatTransport } from '../../../../shared/conversation/chat-transport'

const IMAGE_CACHE_LIMIT = 60
/** In characters of the data URLs: sixty large pictures would end the page. */
const IMAGE_CACHE_LENGTH = 96 * 1024 * 1024

/** What was loaded lately; the oldest goes first. */
export class ImageCache {
  private readonly images = new Map<string, string>()
  private length = 0

  constructor(
    private readonly maxCount: number,
    private readonly maxLength: number,
  ) {}

  get = (key: string): string | null => this.images.get(key) ?? null

  add(key: string, image: string): void {
    this.length += image.length - (this.images.get(key)?.length ?? 0)
    this.images.set(key, image)
    for (const [oldest, { length }] of this.images) {
      if (this.images.size <= this.maxCount && this.length <= this.maxLength) return
      this.images.delete(oldest)
      this.length -= length
    }
  }
}

const cache = new ImageCache(IMAGE_CACHE_LIMIT, IMAGE_CACHE_LENGTH)

const keyOf = (sessionId: string, ref: string) => `${sessionId}\0${ref}`

export const cachedChatImage = (sessionId: string, ref: string) => cache.get(keyOf(sessionId, ref))

/** For a picture that this page had first. */
export const keepChatImage = (sessionId: string, ref: string, image: string) =>
  cache.add(keyOf(sessionId, ref), image)

const underway = new Map<string, Promise<string | null>>()

/**
 * Null when there is none; then the next one who asks looks again. Whoever comes back to a chat waits for what is on its way: the
 * same picture twice would keep all else from a slow line.
 */
export function loadChatImage(
  transport: Pick<ChatTransport, 'getImage'>,
  sessionId: string,
  ref: string,
): Promise<string | null> {
  const key = keyOf(sessionId, ref)
  const known = cache.get(key)
  if (known !== null) return Promise.resolve(known)
  const loading = underway.get(key) ?? load(transport, sessionId, ref).finally(() => underway.delete(key))
  underway.set(key, loading)
  return loading
}

async function load(
  transport: Pick<ChatTransport, 'getImage'>,
  sessionId: string,
  ref: string,
): Promise<string | null> {
  const image = await transport.getImage(sessionId, ref).catch(error => {
    console.warn('[chat] A picture could not be read:', error)
    return null
  })
  if (image !== null) cache.add(keyOf(sessionId, ref), image)
  return image
}
