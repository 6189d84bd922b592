/**
 * The page's end of the message channel, in place before the page's own code. Frames inside the page get
 * nothing of it: the function that reaches the main process is taken off the window at once.
 */
import {
  BYTES_AHEAD,
  decodeText,
  encodeMessage,
  fromBase64,
  LAST_PIECE,
  MORE_FOLLOWS,
  PIECE_LENGTH,
} from '../message-text'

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
  const pieces: string[] = []
  const droppedFiles = new Map<number, File>()
  let nextFile = 1

  /** Dealing with a message may take longer than handing it over, which is what the next one waits for. */
  type HandedOver = { dealt: unknown }
  /** How many messages are being unpacked or wait for one that is, and the last of them. */
  let underway = 0
  let turn: Promise<unknown> = Promise.resolve()

  /** A listener that fails on one message must not take the next ones with it. */
  const hear = async (message: unknown): Promise<unknown> => listener(message as unknown[])

  /** The last value may come packed, after pieces of itself, or has to be fetched. */
  const receive = async (kind: string, packed: string, ...values: string[]): Promise<void> => {
    if (kind === 'piece') {
      pieces.push(packed)
      return
    }
    const read = (all: string[]) => (kind === 'strings' ? all : decodeText(all[0]!))
    if (packed === '' && underway === 0) {
      await hear(read(values))
      return
    }
    const last = kind === 'fetch' ? fetchText(packed) : packed && unpack(pieces.splice(0).join('') + packed)
    underway++
    const handedOver = Promise.all([last, turn.catch(() => {})])
      .finally(() => underway--)
      .then(([text]): HandedOver => ({ dealt: hear(read(packed ? [...values, text] : values)) }))
    turn = handedOver
    await (await handedOver).dealt
  }

  const send = (message: unknown[]): void => {
    const text = encodeMessage(message, piece => post(BYTES_AHEAD + piece))
    let start = 0
    for (; text.length - start > PIECE_LENGTH; start += PIECE_LENGTH) {
      post(MORE_FOLLOWS + text.slice(start, start + PIECE_LENGTH))
    }
    post(start === 0 ? text : LAST_PIECE + text.slice(start))
  }

  window.orvanePlatform = {
    send,
    onMessage(next) {
      listener = next
      for (const message of waiting.splice(0)) void hear(message)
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

/** The browser's own. The page may put another in its place, to note what it asks for. */
const { fetch } = window

async function fetchText(address: string): Promise<string> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`A message could not be fetched: ${answer.status}`)
  // Its own text() takes twice as long.
  return decoder.decode(await answer.arrayBuffer())
}

const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
/** Used again for every text that fits: new memory is the dearest part of unpacking. Frames never need it. */
let scratch: Uint8Array | undefined
const SCRATCH_BYTES = 4 * 1024 * 1024

async function unpack(packed: string): Promise<string> {
  const { readable, writable } = new DecompressionStream('deflate-raw')
  const writer = writable.getWriter()
  const written = Promise.all([writer.write(fromBase64(packed) as Uint8Array<ArrayBuffer>), writer.close()])
  const pieces: Uint8Array[] = []
  for await (const piece of readable) pieces.push(piece)
  await written

  const length = pieces.reduce((sum, piece) => sum + piece.length, 0)
  scratch ??= new Uint8Array(SCRATCH_BYTES)
  const unpacked = length <= SCRATCH_BYTES ? scratch : new Uint8Array(length)
  let end = 0
  for (const piece of pieces) {
    unpacked.set(piece, end)
    end += piece.length
  }
  // In one go: a text in parts would be copied once more when somebody reads it.
  return decoder.decode(unpacked.subarray(0, length))
}
