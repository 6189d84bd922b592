// Claude Code, which speaks the Messages API.
import { resolve } from 'node:path'
import { ANSWERS, planOf, say, toolCall, use } from '../answers.mjs'

export const npm = '@anthropic-ai/claude-code'
export const path = '/v1/messages'

export const environment = url => ({
  ANTHROPIC_BASE_URL: url,
  ANTHROPIC_API_KEY: 'sk-test',
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: 1,
  DISABLE_AUTOUPDATER: 1,
  DISABLE_TELEMETRY: 1,
  DISABLE_ERROR_REPORTING: 1,
})

/**
 * Files in the home folder. A new person is asked about trust and key, and "auto mode" permits for them. The questions before
 * that, about looks and account, are always answered: without the internet, the program ends there.
 */
export function settings(_url, project, isNew) {
  if (isNew) return { '.claude.json': { hasCompletedOnboarding: true } }
  return {
    '.claude.json': {
      hasCompletedOnboarding: true,
      hasSeenAutoDefaultNudge: true,
      customApiKeyResponses: { approved: ['sk-test'] },
      projects: { [project]: { hasTrustDialogAccepted: true } },
    },
    '.claude/settings.json': { permissions: { defaultMode: 'default' } },
  }
}

export const answers = {
  // It writes its plan into a file that the program has named.
  plan: rest => [
    [use('find', { name: 'ExitPlanMode' })],
    [use('writePlan', { text: planOf(rest) })],
    [say('Here is my plan.'), use('call', { name: 'ExitPlanMode', values: {} })],
    [say('I follow the plan.')],
  ],
  // Many tools must be looked for before they are used.
  call: rest => [[use('find', toolCall(rest))], ...ANSWERS.call(rest)],
}

export const tools = {
  run: ({ command, why = 'Does what was asked' }) => ['Bash', { command, description: why }],
  background: ({ command }) => ['Bash', { command, description: 'Takes its time', run_in_background: true }],
  read: ({ file }, inFolder) => ['Read', { file_path: inFolder(file) }],
  write: ({ file, lines }, inFolder) => [
    'Write',
    { file_path: inFolder(file), content: `${lines.join('\n')}\n` },
  ],
  edit: ({ file, from, to }, inFolder) => [
    'Edit',
    { file_path: inFolder(file), old_string: from, new_string: to },
  ],
  ask: ({ questions }) => [
    'AskUserQuestion',
    { questions: questions.map(({ many = false, ...one }) => ({ ...one, multiSelect: many })) },
  ],
  agent: ({ name, task }) => [
    'Agent',
    { description: `The ${name} look`, prompt: task, subagent_type: 'general-purpose' },
  ],
  call: ({ name, values }) => [name, values],
  find: ({ name }) => ['ToolSearch', { query: `select:${name}`, max_results: 1 }],
  writePlan: ({ text }, inFolder, everything) => [
    'Write',
    { file_path: /\/\S+\/plans\/[\w.-]+\.md/.exec(everything)?.[0] ?? inFolder('plan.md'), content: text },
  ],
}

const textsOf = ({ content }) =>
  typeof content === 'string'
    ? [content]
    : content.filter(({ type }) => type === 'text').map(({ text }) => text)
const isNote = text =>
  /^\s*(<(system-reminder|local-command|command-)|\[Request interrupted|Tool loaded)/.test(text)

export const conversationOf = ({ metadata }) =>
  /session_(?:id"\s*:\s*")?([\w-]{36})/.exec(metadata?.user_id ?? '')?.[1]

/** What comes while it works is in a note that says so. */
const WHILE_IT_WORKS =
  /^(?:<system-reminder>\n)?The user sent [^\n]*:\n([\s\S]*)\n\n[^\n]*(?:\n<\/system-reminder>)?\s*$/

const resultsOf = ({ content }) =>
  (typeof content === 'string' ? [] : content)
    .filter(({ type }) => type === 'tool_result')
    .flatMap(({ content }) => (typeof content === 'string' ? content : textsOf({ content: content ?? [] })))

/** All that it was told, by people, by notes and by its tools. Former versions send what was in a note once more by itself. */
export function words({ messages }) {
  const texts = messages
    .filter(({ role }) => role !== 'assistant')
    .flatMap(message => [...textsOf(message), ...resultsOf(message)])
  return texts.flatMap(text => {
    const noted = WHILE_IT_WORKS.exec(text)?.[1]
    if (noted === undefined) return text
    return texts.some(other => other.trim() === noted.trim()) ? [] : noted
  })
}

/** What the tools of its last step have answered. */
export const results = ({ messages }) =>
  resultsOf(messages.findLast(({ role }) => role === 'user')).join('\n')

export function hear({ messages, tools, output_config }) {
  const heard = message => message.role === 'user' && textsOf(message).findLast(text => !isNote(text))
  const last = messages.findLastIndex(heard)
  const said = last < 0 ? '' : heard(messages[last])
  const steps = messages.slice(last).filter(({ role }) => role === 'assistant').length
  if (/<summary>|detailed summary/i.test(said))
    return { said, steps, job: '<summary>The person tried several things, and they worked.</summary>' }
  return { said, steps, job: (!tools?.length || output_config?.format) && '{"title": "Trying things out"}' }
}

/** What 2.0.77 calls them. */
const FORMER_NAMES = { Agent: 'Task' }

let ids = 0
export async function* speak(parts, { model, system, messages, tools: offered = [] }) {
  const everything = JSON.stringify([system, messages]).replaceAll('\\n', '\n')
  const folder = /working directory[^\n]*?:\s*(\/[^\s"\\]+)/i.exec(everything)?.[1] ?? '/'
  const usage = {
    input_tokens: 12,
    cache_creation_input_tokens: 0,
    cache_read_input_tokens: Math.round(everything.length / 4),
    output_tokens: 30,
  }
  const message = {
    id: `msg_${Date.now()}_${++ids}`,
    type: 'message',
    role: 'assistant',
    model,
    content: [],
    stop_reason: null,
    stop_sequence: null,
    usage,
  }
  yield { type: 'message_start', message }
  for (const [index, { pieces, thinking, tool, input }] of parts.entries()) {
    const begin = content_block => ({ type: 'content_block_start', index, content_block })
    const add = delta => ({ type: 'content_block_delta', index, delta })
    if (tool) {
      const [name, values] = tools[tool](input, file => resolve(folder, file), everything)
      const isOffered = offered.some(one => one.name === name)
      const called = isOffered ? name : (FORMER_NAMES[name] ?? name)
      yield begin({ type: 'tool_use', id: `toolu_${Date.now()}_${++ids}`, name: called, input: {} })
      yield add({ type: 'input_json_delta', partial_json: JSON.stringify(values) })
    } else if (thinking) {
      yield begin({ type: 'thinking', thinking: '', signature: '' })
      yield add({ type: 'thinking_delta', thinking })
      yield add({ type: 'signature_delta', signature: 'c2lnbmVk' })
    } else {
      yield begin({ type: 'text', text: '' })
      for await (const text of pieces) yield add({ type: 'text_delta', text })
    }
    yield { type: 'content_block_stop', index }
  }
  const stop_reason = parts.some(({ tool }) => tool) ? 'tool_use' : 'end_turn'
  yield { type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage: { output_tokens: 30 } }
  yield { type: 'message_stop' }
}
