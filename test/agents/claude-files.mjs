import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/**
 * What Claude Code writes: a file for its running process, and the conversation's transcript from the first
 * message on.
 * @param {string} sessionId
 * @returns {import('./stand-in.mjs').AgentFiles}
 */
export function claudeFiles(sessionId) {
  const config = process.env['CLAUDE_CONFIG_DIR'] || join(homedir(), '.claude')
  const cwd = process.cwd()
  const processFile = join(config, 'sessions', `${process.pid}.json`)
  const project = join(config, 'projects', cwd.replace(/[^A-Za-z0-9]/g, '-'))
  const transcript = join(project, `${sessionId}.jsonl`)
  /** A resumed conversation goes on from its last record. @type {string | null} */
  let parentUuid = existsSync(transcript)
    ? JSON.parse(readFileSync(transcript, 'utf8').trimEnd().split('\n').at(-1) ?? '{}').uuid
    : null

  /** @param {object} record */
  const write = record => {
    mkdirSync(project, { recursive: true })
    const uuid = randomUUID()
    const line = { parentUuid, uuid, sessionId, cwd, timestamp: new Date().toISOString(), ...record }
    appendFileSync(transcript, `${JSON.stringify(line)}\n`)
    parentUuid = uuid
  }

  return {
    start() {
      mkdirSync(join(config, 'sessions'), { recursive: true })
      const entry = { pid: process.pid, sessionId, cwd, startedAt: Date.now(), kind: 'interactive' }
      writeFileSync(processFile, JSON.stringify(entry))
    },
    message(text) {
      write({ type: 'user', message: { role: 'user', content: text } })
    },
    answer(text) {
      const content = [{ type: 'text', text }]
      write({
        type: 'assistant',
        message: { role: 'assistant', model: 'claude-opus-4', stop_reason: 'end_turn', content },
      })
    },
    end() {
      rmSync(processFile, { force: true })
    },
  }
}
