/*
 * Ties what a page asks for to the dictation service and its log. Calls about a run pass on the
 * asking page's id, while the status and the log are the same for all pages. Only a report may be
 * changed on its way.
 */
import { existsSync } from 'node:fs'
import type { WindowRequests } from '../../bridge/types'
import type { Openers } from '../../platform/openers'
import { MAX_CHAT_TEXT_LENGTH } from '../../shared/conversation/chat-result'
import type { DictationLog } from './dictation-log'
import type { DictationService } from './dictation-service'

interface Dictation {
  service: DictationService
  log: DictationLog
  openers: Openers
}

/** What the chats' message boxes ask for, and the settings of the log. A run belongs to the page that started it. */
export function registerDictationRequests(
  requests: WindowRequests,
  { service, log, openers }: Dictation,
): void {
  requests.handle('dictationStatus', () => service.status())
  requests.handle('startDictation', ({ pageId }, context) => service.start(pageId, context ?? {}))
  requests.handle('stopDictation', ({ pageId }, id) => service.stop(pageId, id))
  requests.handle('cancelDictation', ({ pageId }, id, reason) => service.cancel(pageId, id, reason))
  requests.handle('reportDictation', ({ pageId }, id, outcome) => {
    // Only a sent text is cut, to its first MAX_CHAT_TEXT_LENGTH UTF-16 units, in a copy of the
    // outcome.
    const isLong = outcome.type === 'sent' && outcome.text.length > MAX_CHAT_TEXT_LENGTH
    const cut = isLong ? { ...outcome, text: outcome.text.slice(0, MAX_CHAT_TEXT_LENGTH) } : outcome
    service.report(pageId, id, cut)
  })
  requests.handle('openDictationLogFolder', async () => {
    if (!existsSync(log.folder)) return 'missing'
    // An empty answer counts as 'opened'; any other text goes back as it is.
    return (await openers.openPath(log.folder)) || 'opened'
  })
  requests.handle('deleteDictationLog', () => log.deleteAll())
}
