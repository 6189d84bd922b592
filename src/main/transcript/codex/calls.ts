import { asRecord, type JsonRecord, textOf } from '../../disk/json-record'
import { jsonString, literalsAfter } from './string-literal'

const PATCH_START = '*** Begin Patch'
const PATCH_CALL = /tools\.apply_patch\(\s*(?=["`])/g
const TOOLS = /\btools\b/g
const INSERTED_VALUE = /(?<!\\)\$\{/
const PATCH_FILE = /^\*\*\* (?:Update|Add|Delete) File: (.*)$/gm

/** The patch that a call's raw input is, or that its script applies first. */
export function patchText(input: string): string | undefined {
  const patch = asPatch(input)
  if (patch !== undefined) return patch
  for (const literal of literalsAfter(input, PATCH_CALL)) {
    return asPatch(literal[0] === '"' ? jsonString(literal) : literal.slice(1, -1).replaceAll('\\`', '`'))
  }
  return undefined
}

/** The patch of a script that does nothing but apply it. */
export function onlyPatch(script: string): string | undefined {
  const [literal = ''] = literalsAfter(script, PATCH_CALL)
  const isWhole = literal[0] === '"' || !INSERTED_VALUE.test(literal)
  return isWhole && script.replace(literal, '').match(TOOLS)?.length === 1 ? patchText(script) : undefined
}

function asPatch(text: string | undefined): string | undefined {
  const patch = text?.trimStart()
  return patch?.startsWith(PATCH_START) ? patch : undefined
}

/** The files that a patch changes, each once. */
export function patchFiles(patch: string): string[] {
  const files = Array.from(patch.matchAll(PATCH_FILE), match => match[1]!.trim())
  return [...new Set(files.filter(file => file !== ''))]
}

const COMMAND_KEY = /\bcmd["']?\s*:\s*(?=["'`])/g
const TOOL_CALL = /\btools\.([A-Za-z_]\w*)\(/g

/** One line for a script that calls the agent's tools: its commands, else the tools, else its first line. */
export function execSummary(script: string): string {
  const [first, ...others] = scriptCommands(script)
  if (first !== undefined) return others.length === 0 ? first : `${first} (+${others.length} more)`

  const tools = new Set(Array.from(script.matchAll(TOOL_CALL), match => match[1]!))
  if (tools.size > 0) return [...tools].join(', ')
  return /\S.*/.exec(script)?.[0].trim() ?? ''
}

function scriptCommands(script: string): string[] {
  const commands: string[] = []
  for (const literal of literalsAfter(script, COMMAND_KEY)) {
    const command =
      literal[0] === '"' ? jsonString(literal) : literal.slice(1, -1).replace(/\\([\s\S])/g, '$1')
    const line = command?.replace(/\s+/g, ' ').trim()
    if (line) commands.push(line)
  }
  return commands
}

/** What a call says to the person while the agent works on; null for all other calls. */
export function spokenText(name: string, args: JsonRecord): string | null {
  if (name === 'send_message_to_user_async') return textOf(args.message).trim() || null
  if (name !== 'request_user_input_async' || !Array.isArray(args.questions)) return null
  const questions = args.questions.map(asRecord).map(({ title, options }) => {
    const answers = Array.isArray(options) ? options.filter(option => typeof option === 'string') : []
    return [textOf(title), answers.map(answer => `- ${answer}`).join('\n')].filter(Boolean).join('\n\n')
  })
  return questions.join('\n\n').trim() || null
}

/** The titles of the questions that a call puts to the person. */
export function questionTitles(args: JsonRecord): string[] {
  const questions = Array.isArray(args.questions) ? args.questions : []
  return questions
    .map(asRecord)
    .map(({ title, question }) => (typeof title === 'string' && title) || question)
    .filter(title => typeof title === 'string' && title !== '') as string[]
}

/** How much of an output's start tells whether its call failed. */
const VERDICT_CHARS = 2_000

export function codexCallFailed(output: string): boolean {
  const head = output.slice(0, VERDICT_CHARS)
  if (/^Script completed\b/m.test(head)) return false
  if (/^Script failed/m.test(head) || head.includes('apply_patch verification failed')) return true
  const code =
    /^(?:Process exited with code|Exit code:) (\d+)$/m.exec(head) ?? /"exit_code":\s*(\d+)/.exec(head)
  return code !== null && code[1] !== '0'
}
