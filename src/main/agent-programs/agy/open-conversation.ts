/*
 * Finds the conversation of each running agy from the names of the lock files it has open in the
 * `presence` folder.
 */
import { basename, dirname, join } from 'node:path'
import { CONVERSATION_ID } from '../../../shared/conversation-ids'
import { realpathSync, statSync } from '../../disk/answering'
import type { OpenConversations } from '../agent-program'
import { resumableAgyCommand } from './command'

/** Each agy holds a lock open that bears its conversation's id. */
export const openAgyConversations = (data: () => string): OpenConversations => ({
  mark() {
    // Adding or removing a lock changes the folder's mtime, and with it the mark.
    const folder = statSync(locksIn(data()), { throwIfNoEntry: false })
    return folder ? `${folder.ino}:${folder.mtimeMs}` : null
  },
  async of(running) {
    const locks = locksIn(data())
    // Open files may be listed under the resolved path when a link leads here, so both spellings
    // count.
    const folders = [locks, realpathSync(locks)]
    return running.map(({ files }) => {
      const ids = files
        .filter(file => file.endsWith('.lock') && folders.includes(dirname(file)))
        .map(file => basename(file, '.lock').toLowerCase())
        .filter(id => CONVERSATION_ID.test(id))
      // The set merges a lock that is open twice; two different ids give null, as does none.
      const [id = null, ...others] = new Set(ids)
      return others.length === 0 ? id : null
    })
  },
  startCommand: resumableAgyCommand,
})

const locksIn = (data: string) => join(data, 'presence')
