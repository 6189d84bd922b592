/*
 * Connects speech recognition with the pages: the service finds its helper program, sends its
 * events to the page that dictates, and hands what happens to the log as its recorder. When a page
 * goes away, the service is told so that it can let go of it.
 */
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ChatPreferences } from '../../shared/conversation/preferences'
import { DictationLog } from '../dictation/dictation-log'
import { DictationService } from '../dictation/dictation-service'
import { dictationHelperPath } from '../dictation/helper-path'
import { registerDictationRequests } from '../dictation/requests'
import { storedSettings } from '../records/store'
import type { Services } from './services'

export interface Dictation {
  service: DictationService
  log: DictationLog
}

/** Speech to text for the chats, with the log that the person may turn on. */
export function composeDictation({
  app,
  desktop,
  store,
  messages,
}: Pick<Services, 'app' | 'desktop' | 'store' | 'messages'>): Dictation {
  const log = new DictationLog({
    folder: join(app.paths.userData, 'dictation-log'),
    homeFolder: app.paths.home,
    // Read anew at each call. Only a stored `true` counts, so missing settings mean off, and audio
    // stays off while the log itself is off, whatever its own setting says.
    settings: () => {
      const { dictationLog, dictationLogAudio }: ChatPreferences = storedSettings(store).chat ?? {}
      const enabled = dictationLog === true
      return { enabled, audio: enabled && dictationLogAudio === true }
    },
  })
  const service = new DictationService({
    isMac: app.isMac,
    // Looks on the disk each time; null means that there is no helper at that path.
    findHelper: () => {
      const path = dictationHelperPath({
        isPackaged: app.identity.isPackaged,
        isTest: app.isTest,
        resourcesFolder: app.paths.resources,
        applicationFolder: dirname(app.paths.resources),
      })
      return existsSync(path) ? path : null
    },
    recorder: log,
    send: (pageId, event) => messages.tell(pageId, 'dictationEvent', event),
  })
  messages.pages.on('gone', pageId => service.ownerGone(pageId))
  registerDictationRequests(messages, { service, log, openers: desktop.openers })
  return { service, log }
}
