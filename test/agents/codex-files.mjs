import { randomUUID } from 'node:crypto'
import { mkdirSync, openSync, readdirSync, writeSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/**
 * What Codex writes: a rollout file, made with the first message and held open from then on. Its first record
 * has the time at which the program started.
 * @param {string | undefined} resumedId
 * @returns {import('./stand-in.mjs').AgentFiles}
 */
export function codexFiles(resumedId) {
  const sessions = join(process.env['CODEX_HOME'] || join(homedir(), '.codex'), 'sessions')
  const started = new Date()
  const id = resumedId ?? randomUUID()
  /** @type {number | null} */
  let rollout = null
  let turn = ''

  /** @param {string} type @param {object} payload */
  const write = (type, payload) => {
    rollout ??= open()
    writeSync(rollout, `${JSON.stringify({ timestamp: new Date().toISOString(), type, payload })}\n`)
  }

  const open = () => {
    if (resumedId) return openSync(existingRollout(sessions, resumedId), 'a')
    const local = new Date(started.getTime() - started.getTimezoneOffset() * 60_000).toISOString()
    const day = join(sessions, ...local.slice(0, 10).split('-'))
    mkdirSync(day, { recursive: true })
    const time = local.slice(0, 19).replaceAll(':', '-')
    rollout = openSync(join(day, `rollout-${time}-${id}.jsonl`), 'a')
    write('session_meta', {
      id,
      timestamp: started.toISOString(),
      cwd: process.cwd(),
      originator: 'codex-tui',
      source: 'cli',
    })
    return rollout
  }

  return {
    start() {},
    message(text) {
      turn = randomUUID()
      write('event_msg', { type: 'task_started', turn_id: turn })
      write('response_item', { type: 'message', role: 'user', content: [{ type: 'input_text', text }] })
      write('event_msg', { type: 'user_message', message: text, kind: 'plain' })
    },
    answer(text) {
      write('event_msg', { type: 'agent_message', message: text })
      write('response_item', { type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] })
      write('event_msg', { type: 'task_complete', turn_id: turn })
    },
    end() {},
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
