import { closeSync, existsSync, mkdirSync, openSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { appendHalf, appendRecord } from './json-lines.mjs'

/**
 * What Antigravity's agy writes: a lock that it holds open while it shows a conversation, and the conversation's
 * ledger of steps. Going back logs steps again, which discards the older ones from there on.
 * @param {string} id
 * @returns {import('./stand-in.mjs').AgentFiles}
 */
export function agyFiles(id) {
  const data = process.env['ANTIGRAVITY_APP_DATA_DIR'] || join(homedir(), '.gemini', 'antigravity-cli')
  const ledger = join(data, 'brain', id, '.system_generated', 'logs', 'transcript_full.jsonl')
  const lock = join(data, 'presence', `${id}.lock`)
  let descriptor = -1
  let next = existsSync(ledger)
    ? JSON.parse(readFileSync(ledger, 'utf8').trimEnd().split('\n').at(-1) ?? '{}').step_index + 1
    : 0
  let prompt = next

  /** @param {string} type @param {object} fields */
  const step = (type, fields) => ({
    step_index: next++,
    type,
    status: 'DONE',
    created_at: new Date().toISOString(),
    ...fields,
  })
  /** @param {string} type @param {object} fields */
  const write = (type, fields) => appendRecord(ledger, step(type, fields))

  /** @param {string} name @param {object} args @param {string} output */
  const call = (name, args, output) => {
    write('PLANNER_RESPONSE', { tool_calls: [{ name, args }] })
    write('GENERIC', { content: `Created At: now\nCompleted At: now\n${output}` })
  }

  return {
    conversationId: () => id,
    start() {
      mkdirSync(join(data, 'presence'), { recursive: true })
      descriptor = openSync(lock, 'w')
    },
    message(text) {
      prompt = next
      write('USER_INPUT', { content: `<USER_REQUEST>\n${text}\n</USER_REQUEST>` })
    },
    answer: text => write('PLANNER_RESPONSE', { content: text }),
    beginAnswer: text => appendHalf(ledger, step('PLANNER_RESPONSE', { content: text })),
    run: (command, output) => call('run_command', { CommandLine: command }, output),
    edit(path, before, after) {
      const args = { TargetFile: path, TargetContent: before, ReplacementContent: after }
      call('replace_file_content', args, 'The file was changed.')
    },
    goBack() {
      next = prompt
    },
    end() {
      if (descriptor !== -1) closeSync(descriptor)
      descriptor = -1
      rmSync(lock, { force: true })
    },
  }
}
