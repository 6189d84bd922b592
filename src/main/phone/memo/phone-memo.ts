import { createHmac, randomBytes } from 'node:crypto'
import {
  PHONE_MEMO_MAX_PAGE_CHARS,
  PHONE_MEMO_MAX_PAGES,
  type PhoneMemoView,
  type PhoneMemoWrite,
} from '../../../shared/phone/memo'
import { COMPUTER_WORD } from '../../computer-word'
import type { JsonRecord } from '../../disk/json-record'
import { finishGently } from '../../disk/steps'
import { failure, type Reply, UNKNOWN_SESSION } from '../server/exchange'
import { type MaskLines, maskMemo, restoreMemo } from './masked-memo'

interface MemoDependencies {
  /** All pages; null for a session that is gone. */
  read(sessionId: string): string[] | null
  /** False for a session that is gone. */
  write(sessionId: string, pages: readonly string[]): boolean
  mask: MaskLines
  /** Notes in the session's log what a phone did. */
  record(sessionId: string, detail: string): void
}

/** The notes on a session, which phones read and write without their secrets. */
export class PhoneMemos {
  /** Nobody can tell from a revision what a page may hold. */
  private readonly revisionKey = randomBytes(32)

  constructor(private readonly deps: MemoDependencies) {}

  async view(sessionId: string): Promise<Reply> {
    const pages = this.deps.read(sessionId)
    return pages ? { status: 200, body: await this.viewOf(pages) } : UNKNOWN_SESSION
  }

  /** `mayWrite` is asked in the same step that writes. */
  async save(sessionId: string, body: JsonRecord | null, mayWrite: () => boolean): Promise<Reply> {
    const { read, write, mask, record } = this.deps
    const asked = memoWriteOf(body)
    if (!asked) return failure(400, 'bad_memo', 'No memo pages.')
    if (isTooLarge(asked.pages)) {
      const most = `${PHONE_MEMO_MAX_PAGES} pages of ${PHONE_MEMO_MAX_PAGE_CHARS} characters`
      return failure(413, 'too_large', `A memo saved from the phone holds at most ${most}.`)
    }
    const before = read(sessionId)
    if (!before) return UNKNOWN_SESSION
    if (asked.revision !== this.revisionOf(before)) return this.changed(before)
    const pages = await finishGently(restoreMemo(before, asked.pages, mask))
    if (!pages) {
      const message = `A line the ${COMPUTER_WORD} hides was changed. Edit it on the ${COMPUTER_WORD}.`
      return { status: 409, body: { status: 'hidden_text', message } }
    }
    const now = read(sessionId)
    if (!now) return UNKNOWN_SESSION
    if (asked.revision !== this.revisionOf(now)) return this.changed(now)
    const revision = this.revisionOf(pages)
    if (revision !== asked.revision && mayWrite()) {
      if (!write(sessionId, pages)) return UNKNOWN_SESSION
      record(sessionId, 'edited the memo')
    }
    return { status: 200, body: { status: 'saved', revision } }
  }

  private async changed(pages: readonly string[]): Promise<Reply> {
    const message = `The memo changed on the ${COMPUTER_WORD} since this phone read it.`
    return { status: 409, body: { status: 'memo_changed', message, ...(await this.viewOf(pages)) } }
  }

  private async viewOf(pages: readonly string[]): Promise<PhoneMemoView> {
    return { ...(await finishGently(maskMemo(pages, this.deps.mask))), revision: this.revisionOf(pages) }
  }

  private revisionOf(pages: readonly string[]): string {
    return createHmac('sha256', this.revisionKey).update(JSON.stringify(pages)).digest('hex').slice(0, 32)
  }
}

function memoWriteOf(body: JsonRecord | null): PhoneMemoWrite | null {
  const { pages, revision } = body ?? {}
  const isWrite =
    typeof revision === 'string' &&
    Array.isArray(pages) &&
    pages.length > 0 &&
    pages.every(page => typeof page === 'string')
  return isWrite ? { pages, revision } : null
}

const isTooLarge = (pages: readonly string[]) =>
  pages.length > PHONE_MEMO_MAX_PAGES || pages.some(page => page.length > PHONE_MEMO_MAX_PAGE_CHARS)
