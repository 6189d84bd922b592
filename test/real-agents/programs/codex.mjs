// Codex, which speaks the Responses API.
import { planOf, say } from '../answers.mjs'

export const npm = '@openai/codex'
export const path = '/v1/responses'

export const environment = () => ({ CODEX_PLAYED_KEY: 'sk-test' })

/** Files in the home folder. A new person is asked about trust. */
export const settings = (url, project, isNew) => ({
  '.codex/config.toml': `model_provider = "played"
check_for_update_on_startup = false
analytics.enabled = false
feedback.enabled = false

[model_providers.played]
name = "Played"
base_url = "${url}/v1"
env_key = "CODEX_PLAYED_KEY"
wire_api = "responses"
request_max_retries = 1
stream_max_retries = 1
${isNew ? '' : `\n[projects."${project}"]\ntrust_level = "trusted"\n`}`,
})

export const answers = {
  plan: rest => [[say(`<proposed_plan>\n${planOf(rest)}\n</proposed_plan>`)]],
}

// Most of its models have one tool that runs scripts, in which the others are functions; the rest calls each by itself.
const json = JSON.stringify
const call = (name, values, namespace) => ({
  type: 'function_call',
  name,
  namespace,
  arguments: json(values),
})
const script = input => ({ type: 'custom_tool_call', name: 'exec', namespace: 'functions', input })

function command(has, cmd, more) {
  const values = { cmd, ...more }
  return has('exec')
    ? script(`text((await tools.exec_command(${json(values)})).output)`)
    : call('exec_command', values)
}

function patch(has, ...lines) {
  const text = ['*** Begin Patch', ...lines, '*** End Patch'].join('\n')
  return has('exec')
    ? script(`text(await tools.apply_patch(${json(text)}))`)
    : command(has, `apply_patch <<'END'\n${text}\nEND`)
}

function picture(has, path) {
  return has('exec')
    ? script(`image(await tools.view_image(${json({ path })}))`)
    : call('view_image', { path })
}

function ask(has, questions) {
  if (has('request_user_input'))
    return call('request_user_input', {
      questions: questions.map(({ many, ...one }) => ({ id: one.header, ...one })),
    })
  const short = questions.map(({ question, options }) => ({
    title: question,
    options: options.map(({ label }) => label),
  }))
  return call('request_user_input_async', { questions: short }, 'functions')
}

export const tools = {
  run: ({ command: cmd, why }, has) =>
    command(has, cmd, why && { sandbox_permissions: 'require_escalated', justification: why }),
  background: ({ command: cmd }, has) => command(has, cmd, { yield_time_ms: 1000 }),
  read: ({ file }, has) => (file.endsWith('.png') ? picture(has, file) : command(has, `cat ${file}`)),
  write: ({ file, lines }, has) => patch(has, `*** Add File: ${file}`, ...lines.map(line => `+${line}`)),
  edit: ({ file, from, to }, has) =>
    patch(has, `*** Update File: ${file}`, '@@', `-${from}`, ...to.split('\n').map(line => `+${line}`)),
  ask: ({ questions }, has) => ask(has, questions),
  agent: ({ name, task }, has) =>
    has('exec')
      ? call('spawn_agent', { message: task, task_name: name, fork_turns: 'none' }, 'collaboration')
      : call('spawn_agent', { message: task }, 'multi_agent_v1'),
  call: ({ name, values }, has) =>
    has('exec') ? script(`text(JSON.stringify(await tools.${name}(${json(values)})))`) : call(name, values),
}

const textOf = ({ content }) => content.map(part => part.text ?? part.encrypted_content ?? '').join('\n')
/** From the person, or for a sub-agent from the agent above it. */
const isTask = item =>
  item.type === 'agent_message'
    ? textOf(item).includes('NEW_TASK')
    : item.role === 'user' && !/^\s*(<|# AGENTS)/.test(textOf(item))
const isOutput = item => !!item?.type.endsWith('_output')

export const conversationOf = body => body.prompt_cache_key

export const words = ({ input }) => input.filter(({ role }) => role === 'user').map(textOf)

export function hear({ input, instructions = '', text }) {
  const last = input.findLastIndex(isTask)
  const isSummary = /handoff summary|CONTEXT CHECKPOINT/i.test(
    instructions.slice(0, 300) + json(input.at(-1)),
  )
  return {
    said: last < 0 ? '' : textOf(input[last]),
    // Tools that were called at once answer in a row.
    steps: input.filter((item, n) => n > last && isOutput(item) && !isOutput(input[n + 1])).length,
    job: text?.format
      ? '{"title": "Trying things out"}'
      : isSummary && 'The person tried several things, and they worked.',
  }
}

let ids = 0
export async function* speak(parts, { input, tools: own = [] }) {
  const names = [...own, ...input.flatMap(item => item.tools ?? [])]
    .flatMap(tool => tool.tools ?? tool)
    .map(({ name }) => name)
  const id = `resp_${++ids}`
  yield { type: 'response.created', response: { id } }
  for (const [output_index, { pieces, thinking, tool, input: values }] of parts.entries()) {
    const item_id = `item_${++ids}`
    const begin = item => ({
      type: 'response.output_item.added',
      output_index,
      item: { id: item_id, ...item },
    })
    const end = item => ({ type: 'response.output_item.done', output_index, item: { id: item_id, ...item } })
    if (tool) {
      yield end({ ...tools[tool](values, name => names.includes(name)), call_id: `call_${ids}` })
    } else if (thinking) {
      yield begin({ type: 'reasoning', summary: [] })
      yield { type: 'response.reasoning_summary_part.added', item_id, output_index, summary_index: 0 }
      yield {
        type: 'response.reasoning_summary_text.delta',
        item_id,
        output_index,
        summary_index: 0,
        delta: thinking,
      }
      yield end({
        type: 'reasoning',
        summary: [{ type: 'summary_text', text: thinking }],
        encrypted_content: 'x',
      })
    } else {
      yield begin({ type: 'message', role: 'assistant', content: [] })
      let text = ''
      for await (const delta of pieces) {
        text += delta
        yield { type: 'response.output_text.delta', item_id, output_index, content_index: 0, delta }
      }
      yield end({ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] })
    }
  }
  const input_tokens = Math.round(json(input).length / 4)
  yield {
    type: 'response.completed',
    response: { id, usage: { input_tokens, output_tokens: 30, total_tokens: input_tokens + 30 } },
  }
}
