// OpenCode, which speaks the Chat Completions API.
import { resolve } from 'node:path'

export const npm = 'opencode-ai'
export const path = '/v1/chat/completions'

export const environment = () => ({
  OPENCODE_DISABLE_AUTOUPDATE: 1,
  OPENCODE_DISABLE_MODELS_FETCH: 1,
  OPENCODE_DISABLE_LSP_DOWNLOAD: 1,
  OPENCODE_DISABLE_SHARE: 1,
})

const model = {
  name: 'Played model',
  reasoning: true,
  tool_call: true,
  attachment: true,
  modalities: { input: ['text', 'image'], output: ['text'] },
  limit: { context: 128_000, output: 8192 },
}

/** Files in the home folder. It has no first questions, and by itself it asks for no permission. */
export const settings = url => ({
  '.config/opencode/opencode.json': {
    model: 'played/played',
    small_model: 'played/played',
    autoupdate: false,
    share: 'disabled',
    permission: { edit: 'ask', bash: 'ask' },
    provider: {
      played: {
        npm: '@ai-sdk/openai-compatible',
        name: 'Played',
        options: { baseURL: `${url}/v1`, apiKey: 'sk-test', setCacheKey: true },
        models: { played: model },
      },
    },
  },
})

export const tools = {
  run: ({ command, why = 'Does what was asked' }) => ['bash', { command, description: why }],
  read: ({ file }, inFolder) => ['read', { filePath: inFolder(file) }],
  write: ({ file, lines }, inFolder) => [
    'write',
    { filePath: inFolder(file), content: `${lines.join('\n')}\n` },
  ],
  edit: ({ file, from, to }, inFolder) => [
    'edit',
    { filePath: inFolder(file), oldString: from, newString: to },
  ],
  ask: ({ questions }) => [
    'question',
    { questions: questions.map(({ many = false, ...one }) => ({ ...one, multiple: many })) },
  ],
  todo: ({ items }) => [
    'todowrite',
    { todos: items.map(([content, status]) => ({ content, status, priority: 'medium' })) },
  ],
  agent: ({ name, task }) => [
    'task',
    { description: `The ${name} look`, prompt: task, subagent_type: 'general' },
  ],
  call: ({ name, values }) => [name, values],
}

const textOf = ({ content }) =>
  typeof content === 'string' ? content : (content ?? []).map(part => part.text ?? '').join('\n')

export const conversationOf = body => body.promptCacheKey

export const words = ({ messages }) => messages.filter(({ role }) => role === 'user').map(textOf)

export function hear({ messages, tools }) {
  const last = messages.findLastIndex(({ role }) => role === 'user')
  const isTitle = /title/i.test(textOf(messages[0]))
  return {
    said: last < 0 ? '' : textOf(messages[last]),
    steps: messages.slice(last).filter(({ role }) => role === 'assistant').length,
    job:
      !tools?.length && (isTitle ? 'Trying things out' : 'The person tried several things, and they worked.'),
  }
}

let ids = 0
export async function* speak(parts, { messages }) {
  const folder = /working directory:\s*(\/\S+)/i.exec(messages.map(textOf).join('\n'))?.[1] ?? '/'
  const chunk = (delta, finish_reason = null, more) => ({
    id: `chat_${ids}`,
    object: 'chat.completion.chunk',
    created: 1,
    model: 'played',
    choices: [{ index: 0, delta, finish_reason }],
    ...more,
  })
  yield chunk({ role: 'assistant', content: '' })
  for (const [index, { pieces, thinking, tool, input }] of parts.entries()) {
    if (tool) {
      const [name, values] = tools[tool](input, file => resolve(folder, file))
      yield chunk({
        tool_calls: [
          {
            index,
            id: `call_${Date.now()}_${++ids}`,
            type: 'function',
            function: { name, arguments: JSON.stringify(values) },
          },
        ],
      })
    } else if (thinking) yield chunk({ reasoning_content: thinking })
    else for await (const content of pieces) yield chunk({ content })
  }
  const prompt_tokens = Math.round(JSON.stringify(messages).length / 4)
  const usage = { prompt_tokens, completion_tokens: 30, total_tokens: prompt_tokens + 30 }
  yield chunk({}, parts.some(({ tool }) => tool) ? 'tool_calls' : 'stop', { usage })
  yield '[DONE]'
}
