/**
 * The page's end of the message channel, in place before the page's own code. Frames inside the page get
 * nothing of it: the function that reaches the main process is taken off the window at once.
 */
import { decodeText, encodeMessage, MORE_FOLLOWS, PIECE_LENGTH } from '../message-text'

interface PlatformPage {
  /** Sends a message to the main process. */
  send(message: unknown[]): void
  /**
   * Hears every message of the main process, in order; earlier ones are handed over at once. A promise that the
   * listener answers tells the main process when the message has been dealt with.
   */
  onMessage(listener: (message: unknown[]) => unknown): void
  /** The path of a file that the person dropped on the page; empty for a file made by the page. */
  filePath(file: File): Promise<string>
  facts: Record<string, unknown>
}

declare global {
  interface Window {
    orvanePlatform?: PlatformPage
    /** Set by the layer for the length of this script. */
    __orvaneSend?: (text: string) => void
    __orvaneFacts?: Record<string, unknown>
  }
}

const post = window.__orvaneSend
const facts = window.__orvaneFacts ?? {}
delete window.__orvaneSend
delete window.__orvaneFacts

if (window === window.top && post) {
  const waiting: unknown[][] = []
  let listener = (message: unknown[]): unknown => {
    waiting.push(message)
    return undefined
  }
  let pieces: string[] = []
  const droppedFiles = new Map<number, File>()
  let nextFile = 1

  const receive = async (kind: string, ...rest: unknown[]): Promise<void> => {
    if (kind === 'strings') await listener(rest)
    else if (kind === 'piece') pieces.push(rest[0] as string)
    else if (kind === 'text') {
      const text = pieces.length === 0 ? (rest[0] as string) : pieces.join('') + rest[0]
      pieces = []
      await listener(decodeText(text) as unknown[])
    }
  }

  const send = (message: unknown[]): void => {
    const text = encodeMessage(message)
    let start = 0
    for (; text.length - start > PIECE_LENGTH; start += PIECE_LENGTH) {
      post(MORE_FOLLOWS + text.slice(start, start + PIECE_LENGTH))
    }
    post(start === 0 ? text : text.slice(start))
  }

  window.orvanePlatform = {
    send,
    onMessage(next) {
      listener = next
      for (const message of waiting.splice(0)) next(message)
    },
    async filePath(file) {
      const id = nextFile++
      droppedFiles.set(id, file)
      return new Promise(resolve => {
        fileAnswers.set(id, resolve)
        send(['platform:file', id])
      })
    },
    facts,
  }
  const fileAnswers = new Map<number, (path: string) => void>()

  // What the main process holds on to, to reach this page for as long as it lives.
  Object.defineProperty(window, '__orvaneReceiver', {
    configurable: true,
    value: Object.assign(receive, {
      droppedFile: (id: number) => droppedFiles.get(id),
      answerFile(id: number, path: string) {
        fileAnswers.get(id)?.(path)
        fileAnswers.delete(id)
        droppedFiles.delete(id)
      },
    }),
  })
  post(encodeMessage(['platform:ready']))
}
