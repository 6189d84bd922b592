import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import Database from 'better-sqlite3'

const TABLES = `
  CREATE TABLE IF NOT EXISTS session (id TEXT PRIMARY KEY, title TEXT, directory TEXT, parent_id TEXT, time_updated INTEGER, revert TEXT);
  CREATE TABLE IF NOT EXISTS message (id TEXT PRIMARY KEY, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);
  CREATE TABLE IF NOT EXISTS part (id TEXT PRIMARY KEY, message_id TEXT, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);`

/** Several that start at the same moment make the store together, and the change of its mode waits for nobody. @param {string} path */
function openTogether(path) {
  const db = new Database(path, { timeout: 60_000 })
  for (;;) {
    try {
      db.pragma('journal_mode = WAL')
      db.exec(TABLES)
      return db
    } catch (error) {
      if (/** @type {{ code?: string }} */ (error).code !== 'SQLITE_BUSY') throw error
    }
  }
}

/**
 * What OpenCode writes: sessions in a store that it holds open, each made with its first message. Going back marks a
 * message, which goes with all later ones when the person writes on.
 * @param {string | undefined} resumedId
 * @returns {import('./stand-in.mjs').AgentFiles}
 */
export function opencodeFiles(resumedId) {
  const data = join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share'), 'opencode')
  const path = resolve(data, process.env['OPENCODE_DB'] || 'opencode.db')
  mkdirSync(dirname(path), { recursive: true })
  const db = openTogether(path)
  let session = resumedId ?? ''
  let prompt = ''
  /** Keeps ids and times in the order of the messages. */
  let clock = Date.now()

  /** @param {string} title @param {string} [parent] */
  const open = (title, parent) => {
    const id = `ses_${randomUUID().replaceAll('-', '')}`
    db.prepare('INSERT INTO session VALUES (?, ?, ?, ?, ?, NULL)').run(
      id,
      title,
      process.cwd(),
      parent ?? null,
      Date.now(),
    )
    return id
  }
  /** @param {object} message @param {object[]} parts */
  const write = (message, ...parts) => {
    clock = Math.max(clock + 1, Date.now())
    const time = clock
    // Others write into the same store, also in the same millisecond.
    const key = `${time}${randomUUID().slice(0, 8)}`
    const id = `msg_${key}`
    const created = { time: { created: time, completed: time }, ...message }
    db.prepare('INSERT INTO message VALUES (?, ?, ?, ?, ?)').run(
      id,
      session,
      time,
      time,
      JSON.stringify(created),
    )
    for (const [index, part] of parts.entries()) {
      db.prepare('INSERT INTO part VALUES (?, ?, ?, ?, ?, ?)').run(
        `prt_${key}_${index}`,
        id,
        session,
        time,
        time,
        JSON.stringify(part),
      )
    }
    db.prepare('UPDATE session SET time_updated = ? WHERE id = ?').run(time, session)
    return id
  }
  /** @param {string} text */
  const answer = text =>
    write({ role: 'assistant', modelID: 'gpt-5', finish: 'stop' }, { type: 'text', text })
  /** @param {string} tool @param {object} input @param {string} output @param {object[]} [attachments] */
  const call = (tool, input, output, attachments = []) => {
    const state = { status: 'completed', input, output, attachments }
    write({ role: 'assistant', modelID: 'gpt-5', finish: 'tool-calls' }, { type: 'tool', tool, state })
  }

  return {
    conversationId: () => session,
    title() {
      const title = session && db.prepare('SELECT title FROM session WHERE id = ?').pluck().get(session)
      if (!title) return 'OpenCode'
      return `OC | ${title.length > 40 ? `${title.slice(0, 37)}…` : title}`
    },
    start() {},
    message(text, picture) {
      session ||= open(text)
      for (const table of ['part', 'message']) {
        db.prepare(`
          DELETE FROM ${table} WHERE session_id = @session AND time_created >=
            (SELECT time_created FROM message, session
             WHERE session.id = @session AND message.id = json_extract(revert, '$.messageID'))`).run({
          session,
        })
      }
      db.prepare('UPDATE session SET revert = NULL WHERE id = ?').run(session)
      prompt = write({ role: 'user' }, { type: 'text', text }, ...(picture ? [file(picture)] : []))
    },
    answer,
    beginAnswer(text) {
      db.exec('BEGIN')
      answer(text)
      return () => db.exec('COMMIT')
    },
    run: (command, output, picture) => call('bash', { command }, output, picture ? [file(picture)] : []),
    edit(filePath, oldString, newString) {
      call('edit', { filePath, oldString, newString }, 'Edit applied successfully.')
    },
    delegate(title, report) {
      open(title, session)
      call('task', { description: title, prompt: `${title}.`, subagent_type: 'explore' }, report)
    },
    goBack() {
      const revert = JSON.stringify({ messageID: prompt })
      db.prepare('UPDATE session SET revert = ? WHERE id = ?').run(revert, session)
    },
    compact(summary) {
      write({ role: 'user' }, { type: 'compaction' })
      write({ role: 'assistant', summary: true }, { type: 'text', text: summary })
    },
    end() {
      db.close()
    },
  }
}

/** @param {string} data */
const file = data => ({ type: 'file', mime: 'image/png', url: `data:image/png;base64,${data}` })
