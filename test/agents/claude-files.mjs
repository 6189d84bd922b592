/*
 * Writes to disk what a Claude Code session leaves there, so that a transcript reader can be tried
 * on it. The records form a chain: each one takes the shared parentUuid as its parent and leaves
 * its own uuid there for the next. Going back, compacting and clearing therefore only set that
 * variable anew, and what was written before stays in the transcript. The process file is separate
 * from this: it is written whole at each change of state and removed at the end.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { appendHalf, appendRecord } from './json-lines.mjs'

/**
 * What Claude Code writes: a file for its running process, and the conversation's transcript from the first
 * message on.
 * @param {string} sessionId
 * @param {string} [forked] the conversation that this one goes on from
 * @returns {import('./stand-in.mjs').AgentFiles}
 */
export function claudeFiles(sessionId, forked) {
  const config = process.env['CLAUDE_CONFIG_DIR'] || join(homedir(), '.claude')
  const cwd = process.cwd()
  const processFile = join(config, 'sessions', `${process.pid}.json`)
  // Everything but ASCII letters and digits becomes a dash, so /work/my.app gives the folder
  // -work-my-app. It is worked out at each call because clear() changes sessionId, and later
  // records must go to the new file.
  const conversation = () => join(config, 'projects', cwd.replace(/[^A-Za-z0-9]/g, '-'), sessionId)
  const transcript = () => `${conversation()}.jsonl`
  const startedAt = Date.now()
  if (forked) {
    const original = readFileSync(join(dirname(transcript()), `${forked}.jsonl`), 'utf8')
    // The fork starts as a copy under its own session id. The uuids stay the same, so the last
    // copied record can be the parent of the first new one. The search text has no spaces, as
    // JSON.stringify writes it.
    writeFileSync(transcript(), original.replaceAll(`"sessionId":"${forked}"`, `"sessionId":"${sessionId}"`))
  }
  /** A resumed conversation goes on from its last record. @type {string | null} */
  let parentUuid = existsSync(transcript())
    ? JSON.parse(readFileSync(transcript(), 'utf8').trimEnd().split('\n').at(-1) ?? '{}').uuid
    : null
  /** What the last prompt followed. */
  let beforePrompt = parentUuid

  /** @param {'user' | 'assistant'} type @param {unknown} content @param {object} [more] */
  const entry = (type, content, more) => {
    // Must be built before parentUuid moves on, or the record would name itself as its parent.
    const place = { parentUuid, isSidechain: false, sessionId, cwd, timestamp: new Date().toISOString() }
    const uuid = randomUUID()
    parentUuid = uuid
    // The extra fields come last so that they can replace earlier ones: answered() puts its fuller
    // message in place of the plain one this way.
    return { ...place, type, uuid, message: { role: type, content }, ...more }
  }
  /** @param {Parameters<typeof entry>} args */
  const write = (...args) => appendRecord(transcript(), entry(...args))

  /** @param {object[]} content @param {string} stop_reason */
  const answered = (content, stop_reason) =>
    entry('assistant', content, {
      message: { role: 'assistant', model: 'claude-opus-4', stop_reason, content },
    })

  /** @param {string} name @param {object} input @param {unknown} result @param {object} [toolUseResult] */
  const call = (name, input, result, toolUseResult) => {
    const id = `toolu_${randomUUID()}`
    appendRecord(transcript(), answered([{ type: 'tool_use', id, name, input }], 'tool_use'))
    // The result names the id of the call it belongs to. Without a toolUseResult the key is
    // undefined, and JSON.stringify leaves it out.
    write('user', [{ type: 'tool_result', tool_use_id: id, content: result }], { toolUseResult })
    return id
  }

  const version = process.env.ORVANE_AGENT_VERSION ?? '2.1.358'
  const register = (status = 'idle') => {
    mkdirSync(join(config, 'sessions'), { recursive: true })
    const times = { startedAt, statusUpdatedAt: Date.now() }
    const state = { pid: process.pid, sessionId, cwd, ...times, kind: 'interactive', version, status }
    writeFileSync(processFile, JSON.stringify(state))
  }

  return {
    conversationId: () => sessionId,
    start: () => register(),
    tellState: register,
    message(text, picture) {
      // Kept before the prompt is written, since write() moves parentUuid on to the prompt itself.
      beforePrompt = parentUuid
      const content = picture ? [{ type: 'text', text }, image(picture)] : text
      write('user', content, { permissionMode: 'default' })
    },
    answer(text) {
      appendRecord(transcript(), answered([{ type: 'text', text }], 'end_turn'))
    },
    fail(error) {
      write('assistant', [{ type: 'text', text: error }], { isApiErrorMessage: true })
    },
    // The entry is made at once, so parentUuid already names it while only half of its line is in
    // the file.
    beginAnswer: text => appendHalf(transcript(), answered([{ type: 'text', text }], 'end_turn')),
    run(command, output, picture) {
      const result = picture ? [{ type: 'text', text: output }, image(picture)] : output
      call('Bash', { command }, result)
    },
    edit(path, before, after) {
      const input = { file_path: path, old_string: before, new_string: after }
      call('Edit', input, `The file ${path} has been updated.`)
    },
    delegate(title, report) {
      const id = randomUUID().slice(0, 8)
      const input = { description: title, prompt: `${title}.`, subagent_type: 'Explore' }
      const launched = { status: 'async_launched', agentId: id }
      const toolUseId = call('Agent', input, 'Async agent launched successfully.', launched)
      // A subagent's records lie in a folder named after the conversation, beside its transcript,
      // and don't join the parentUuid chain.
      const work = join(conversation(), 'subagents', `agent-${id}`)
      const sidechain = { isSidechain: true, agentId: id, timestamp: new Date().toISOString() }
      appendRecord(`${work}.jsonl`, {
        ...sidechain,
        type: 'user',
        message: { role: 'user', content: input.prompt },
      })
      // Needs the folder that appendRecord has just made, so it can't come first.
      writeFileSync(
        `${work}.meta.json`,
        JSON.stringify({ agentType: 'Explore', description: title, toolUseId }),
      )
      const elements = {
        'task-id': id,
        'tool-use-id': toolUseId,
        status: 'completed',
        summary: `Agent "${title}" finished`,
        result: report,
      }
      // The end of the subagent is told as a user record whose text is tags, one to a line, such
      // as <status>completed</status>. The tool-use-id in it leads back to the Agent call.
      const body = Object.entries(elements).map(([name, text]) => `<${name}>${text}</${name}>`)
      write('user', ['<task-notification>', ...body, '</task-notification>'].join('\n'))
    },
    goBack() {
      // The next record becomes a sibling of the last prompt: if prompt B followed A, its
      // replacement has A as parent too, and B is left on a dead branch.
      parentUuid = beforePrompt
    },
    compact(summary) {
      const logicalParentUuid = parentUuid
      // The summary begins a new chain without a parent. Where it came from is kept in
      // logicalParentUuid alone, which has to be read before this reset.
      parentUuid = null
      write('user', summary, { logicalParentUuid, isCompactSummary: true })
    },
    clear() {
      sessionId = randomUUID()
      parentUuid = null
      register()
    },
    end() {
      rmSync(processFile, { force: true })
    },
  }
}

/** @param {string} data */
const image = data => ({ type: 'image', source: { type: 'base64', media_type: 'image/png', data } })
