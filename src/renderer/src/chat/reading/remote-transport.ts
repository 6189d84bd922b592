import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import { computerWord } from '../../ui/mac'

/**
 * For a session whose agent runs on another machine: its paths name files there, which can't be shown or searched here,
 * and a thread would start on this machine. Everything else goes on as before.
 */
export function remoteTransport(base: ChatTransport, host: string): ChatTransport {
  const { fork, getThreads, subscribeThreads, revealPath, openPathInEditor, ...others } = base
  return {
    ...others,
    attachFile: async () => ({
      status: 'rejected',
      reason: 'unreadable',
      message: `Attachments are saved on this ${computerWord}, where the agent on ${host} cannot read them.`,
    }),
    searchFiles: async () => [],
  }
}
