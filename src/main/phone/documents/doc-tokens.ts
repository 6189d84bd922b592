import { randomBytes } from 'node:crypto'
import type { FullAccess } from '../access/access'

const TOKEN_TTL_MS = 30 * 60_000
const TOKENS_PER_OWNER = 8

/** One opened document, as the address of its frame names it. */
export interface DocToken {
  token: string
  /** The folder that holds the document, without links. */
  root: string
  document: string
  /** The files beside it are open, too. */
  sideFiles: boolean
  access: FullAccess
  owner: string
  cwd?: string | undefined
  usedAt: number
}

/** The documents that phones have open. A frame has no cookie: its address is what lets it in. */
export class PhoneDocTokens {
  /** The one that was used longest ago comes first. */
  private readonly tokens = new Map<string, DocToken>()

  constructor(private readonly now: () => number = Date.now) {}

  mint(entry: Omit<DocToken, 'token' | 'usedAt'>): DocToken {
    for (const token of [...this.tokens.values()]) if (this.isOver(token)) this.tokens.delete(token.token)
    const own = [...this.tokens.values()].filter(({ owner }) => owner === entry.owner)
    for (const { token } of own.slice(0, Math.max(0, own.length - TOKENS_PER_OWNER + 1))) {
      this.tokens.delete(token)
    }
    const minted = { ...entry, token: randomBytes(32).toString('base64url'), usedAt: this.now() }
    this.tokens.set(minted.token, minted)
    return minted
  }

  /** Each use lets it live on. */
  use(token: string): DocToken | null {
    const found = this.tokens.get(token)
    this.tokens.delete(token)
    if (!found || this.isOver(found)) return null
    found.usedAt = this.now()
    this.tokens.set(token, found)
    return found
  }

  forget(isOwner: (owner: string) => boolean): void {
    for (const { token, owner } of this.tokens.values()) if (isOwner(owner)) this.tokens.delete(token)
  }

  clear(): void {
    this.tokens.clear()
  }

  private isOver({ usedAt }: DocToken): boolean {
    return this.now() - usedAt > TOKEN_TTL_MS
  }
}
