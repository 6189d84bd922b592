/**
 * In every page of a plugin's panel, before its own code: gives it a place to keep things and a way to its plugin's server, and
 * keeps its links from leading elsewhere.
 */
import {
  CALL_TOO_LARGE,
  MAX_CALL_CHARS,
  PLUGIN_CALL_MESSAGE,
  PLUGIN_RESULT_MESSAGE,
  type PluginCallMessage,
  type PluginResultMessage,
} from '../../shared/plugins/panel-messages'
import { listen, outlastRewriting } from './documents/listeners'
import { createStorage, define } from './documents/storage'
import { speakToWindow } from './documents/window-port'

outlastRewriting()
const speak = speakToWindow()
define(window, 'localStorage', { value: createStorage() })
define(window, 'sessionStorage', { value: createStorage() })

interface Waiting {
  resolve(result: unknown): void
  reject(error: Error): void
}

const waiting = new Map<number, Waiting>()
const mark = crypto.randomUUID()
let lastId = 0

listen('message', ({ source, data }: MessageEvent<PluginResultMessage | null>) => {
  if (source !== parent || data?.type !== PLUGIN_RESULT_MESSAGE || data.mark !== mark) return
  const call = waiting.get(data.id)
  waiting.delete(data.id)
  if (data.ok) call?.resolve(data.result)
  else call?.reject(new Error(data.error || 'failed'))
})

async function call(method: unknown, params: unknown = null): Promise<unknown> {
  if (typeof method !== 'string' || method === '') throw new Error('method must be a string')
  const id = ++lastId
  const message: PluginCallMessage = { type: PLUGIN_CALL_MESSAGE, id, mark, method, params }
  // Throws for what can't be sent, and then nothing waits.
  if (JSON.stringify(params)?.length > MAX_CALL_CHARS) throw new Error(CALL_TOO_LARGE)
  speak(message)
  return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }))
}
Object.defineProperty(window, 'orvane', { value: Object.freeze({ call }) })

listen(
  'click',
  event => {
    const link = event.target instanceof Element && event.target.closest('[href]')
    if (link && !link.getAttribute('href')!.startsWith('#')) event.preventDefault()
  },
  { capture: true },
)
