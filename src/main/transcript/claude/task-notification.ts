import { between } from './tagged-text'

/** What Claude Code tells its agent when a background task or a subagent ends. */
interface TaskNotification {
  taskId: string
  toolUseId: string | undefined
  status: 'completed' | 'failed' | 'cancelled'
  summary: string
  /** What the task answered, possibly empty. */
  result: string
  /** Whether the task was a subagent and no background shell. */
  agent: boolean
}

const TASK_ID = /^[A-Za-z0-9_-]+$/
const AGENT_SUMMARY = 'Agent "'

export function taskNotification(content: string): TaskNotification | null {
  const body = between(content.trim(), '<task-notification>', '</task-notification>')
  if (body === null) return null
  const taskId = element(body, 'task-id')
  const status = element(body, 'status')
  const written = element(body, 'summary')
  if (taskId === undefined || !TASK_ID.test(taskId) || status === undefined || written === undefined) {
    return null
  }
  const summary = decodeXmlEntities(written)
  return {
    taskId,
    toolUseId: element(body, 'tool-use-id'),
    status: endStatus(status),
    summary,
    result: taskResult(body),
    agent: summary.startsWith(AGENT_SUMMARY),
  }
}

/** What a subagent's notification calls it: the quoted part of the summary's first line. */
export function subagentTitle({ summary, taskId }: TaskNotification): string {
  const line = summary.split('\n', 1)[0]!
  const title = line.slice(AGENT_SUMMARY.length, Math.max(AGENT_SUMMARY.length, line.lastIndexOf('"')))
  return title.trim() || taskId
}

function endStatus(status: string): TaskNotification['status'] {
  if (status === 'completed') return 'completed'
  return status === 'failed' || status === 'error' ? 'failed' : 'cancelled'
}

function element(body: string, name: string): string | undefined {
  const opener = `<${name}>`
  const start = body.indexOf(opener)
  if (start < 0) return undefined
  const end = body.indexOf(`</${name}>`, start)
  return end < 0 ? undefined : body.slice(start + opener.length, end).trim()
}

/** The answer may hold tags of its own, so it reaches to the last closing tag. */
function taskResult(body: string): string {
  const start = body.indexOf('<result>')
  const end = body.lastIndexOf('</result>')
  if (start < 0 || end < start) return ''
  return decodeXmlEntities(body.slice(start + '<result>'.length, end).trim())
}

const XML_ENTITY = /&(amp|lt|gt|quot|apos|#\d{1,7}|#x[0-9a-f]{1,6});/gi
const NAMED_ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const LAST_CODE_POINT = 0x10ffff

export function decodeXmlEntities(text: string): string {
  return text.replace(XML_ENTITY, (entity: string, name: string) => {
    const named = NAMED_ENTITIES[name.toLowerCase()]
    if (named !== undefined) return named
    const code = /^#x/i.test(name) ? Number.parseInt(name.slice(2), 16) : Number(name.slice(1))
    return code >= 1 && code <= LAST_CODE_POINT ? String.fromCodePoint(code) : entity
  })
}
