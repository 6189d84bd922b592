import { randomUUID } from 'node:crypto'
import { appendFileSync, closeSync, mkdirSync, openSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { appendHalf, appendRecord } from './json-lines.mjs'

const NAME_LENGTH = 10
const TITLE_SIGNS = { busy: '⠇ ', waiting: '[ ! ] Action Required | ', idle: '' }

export const codexHome = () => process.env['CODEX_HOME'] || join(homedir(), '.codex')

/**
 * What Codex writes: a rollout file, made with the first message and held open from then on, by the server if there is one.
 * Its first record has the time at which the program started. Going back begins a new file, which names the place in the old
 * one. Beside them stand the names of all conversations, what people said in them, and which are open.
 * @param {string | undefined} resumedId
 * @param {import('./codex-server.mjs').Server} [server]
 * @returns {import('./stand-in.mjs').AgentFiles}
 */
export function codexFiles(resumedId, server) {
  const home = codexHome()
  const sessions = join(home, 'sessions')
  const started = new Date()
  let id = resumedId ?? randomUUID()
  /** @type {{ path: string, descriptor: number | null } | null} */
  let rollout = null
  /** The records in the older files that this one goes on from. */
  let inherited = 0
  let turn = ''
  /** Where the last prompt begins. */
  let prompt = { ordinal: 0, offset: 0 }
  let filesBegun = 0
  /** @type {'busy' | 'waiting' | 'idle'} */
  let state = 'idle'
  let name = resumedId ? savedName(home, resumedId) : ''

  /** @param {string} type @param {object} payload */
  const line = (type, payload) => ({ timestamp: new Date().toISOString(), type, payload })
  /** @param {string} type @param {object} payload */
  const write = (type, payload) => {
    rollout ??= resumedId ? open(existingRollout(sessions, resumedId)) : begin()
    appendFileSync(rollout.path, `${JSON.stringify(line(type, payload))}\n`)
  }
  /** @param {string} path */
  const open = path => {
    server?.hold(path)
    return { path, descriptor: server ? null : openSync(path, 'a') }
  }

  /** @param {object} [historyBase] */
  const begin = historyBase => {
    // Files are ordered by the time in their names, which counts in seconds.
    const begun = new Date(started.getTime() + 1000 * filesBegun++)
    const local = new Date(begun.getTime() - begun.getTimezoneOffset() * 60_000).toISOString()
    const day = join(sessions, ...local.slice(0, 10).split('-'))
    mkdirSync(day, { recursive: true })
    rollout = open(join(day, `rollout-${local.slice(0, 19).replaceAll(':', '-')}-${id}.jsonl`))
    write('session_meta', {
      id,
      timestamp: started.toISOString(),
      cwd: process.cwd(),
      originator: 'codex-tui',
      source: 'cli',
      history_base: historyBase,
    })
    return rollout
  }

  /** @param {string} kind @param {object} call @param {string} output */
  const call = (kind, call, output) => {
    const call_id = `call_${randomUUID()}`
    write('response_item', { type: kind, call_id, ...call })
    write('response_item', { type: `${kind}_output`, call_id, output })
  }

  const lock = () => {
    const locks = join(home, 'thread-writer-locks')
    mkdirSync(locks, { recursive: true })
    appendFileSync(join(locks, `${id}.lock`), '')
  }

  return {
    conversationId: () => id,
    start: lock,
    // What it had before stays open.
    clear() {
      id = randomUUID()
      resumedId = undefined
      rollout = null
      name = ''
      lock()
    },
    title: () =>
      TITLE_SIGNS[state] + (name ? `${name} | ${basename(process.cwd())}` : basename(process.cwd())),
    tellState(next) {
      state = next
    },
    message(text, picture) {
      appendRecord(join(home, 'history.jsonl'), { session_id: id, ts: Math.floor(Date.now() / 1000), text })
      if (!name) {
        // A model finds one, which is the same for like tasks.
        name = text.replace(/\s+/g, ' ').slice(0, NAME_LENGTH).trim()
        appendRecord(join(home, 'session_index.jsonl'), { id, thread_name: name })
      }
      const written = rollout ? readFileSync(rollout.path, 'utf8') : ''
      prompt = { ordinal: inherited + written.split('\n').length - 1, offset: Buffer.byteLength(written) }
      turn = randomUUID()
      write('event_msg', { type: 'task_started', turn_id: turn })
      const content = [...(picture ? pictureBlocks(picture) : []), { type: 'input_text', text }]
      write('response_item', { type: 'message', role: 'user', content })
      write('event_msg', { type: 'user_message', message: text, kind: 'plain' })
    },
    answer(text) {
      write('event_msg', { type: 'agent_message', message: text })
      write('response_item', { type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] })
      write('event_msg', { type: 'task_complete', turn_id: turn })
    },
    beginAnswer: text =>
      appendHalf(rollout.path, line('event_msg', { type: 'agent_message', message: text })),
    run(command, output) {
      call('function_call', { name: 'exec_command', arguments: JSON.stringify({ cmd: command }) }, output)
    },
    edit(path, before, after) {
      const patch = ['Begin Patch', `Update File: ${path}`].map(words => `*** ${words}`)
      const input = [...patch, '@@', `-${before}`, `+${after}`, '*** End Patch'].join('\n')
      call('custom_tool_call', { name: 'apply_patch', input }, 'Exit code: 0\nSuccess.')
    },
    delegate(title, report) {
      call('function_call', { name: 'spawn_agent', arguments: JSON.stringify({ message: title }) }, report)
    },
    goBack() {
      if (!rollout) return
      if (rollout.descriptor !== null) closeSync(rollout.descriptor)
      inherited = prompt.ordinal
      const place = { end_ordinal_exclusive: prompt.ordinal, end_byte_offset: prompt.offset }
      begin({ thread_id: id, ...place })
    },
    compact(summary) {
      write('compacted', { message: summary })
      write('event_msg', { type: 'context_compacted' })
    },
    end() {},
  }
}

/** @param {string} data */
const pictureBlocks = data => [
  { type: 'input_text', text: '<image name=[Image #1]>' },
  { type: 'input_image', image_url: `data:image/png;base64,${data}` },
  { type: 'input_text', text: '</image>' },
]

/** @param {string} home @param {string} id @returns {string} */
function savedName(home, id) {
  try {
    const lines = readFileSync(join(home, 'session_index.jsonl'), 'utf8').trim().split('\n')
    const names = lines.map(line => JSON.parse(line)).filter(saved => saved.id === id)
    return names.at(-1)?.thread_name ?? ''
  } catch {
    return ''
  }
}

/** @param {string} sessions @param {string} id */
function existingRollout(sessions, id) {
  const name = readdirSync(sessions, { recursive: true, encoding: 'utf8' }).find(path =>
    path.endsWith(`-${id}.jsonl`),
  )
  if (!name) throw new Error(`No saved session found with ID ${id}`)
  return join(sessions, name)
}
