import { asRecord, isRecord } from '../../disk/json-record'
import { Refusal } from '../../refusal'
import type { ControlApiService } from '../control-api-service'
import { type Fields, InvalidParams } from '../routes/fields'
import { INSTRUCTIONS } from './instructions'
import type { Tool, ToolInput } from './tools/tool'
import { TOOLS } from './tools/tools'

/** The first is offered to clients that ask for none of these. */
const PROTOCOL_VERSIONS: readonly unknown[] = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05']

const PARSE_ERROR = -32700
const INVALID_REQUEST = -32600
const METHOD_NOT_FOUND = -32601
const INVALID_PARAMS = -32602

type Caller = Omit<ToolInput, 'args'>

interface RpcAnswer {
  jsonrpc: '2.0'
  id: unknown
  result?: unknown
  error?: { code: number; message: string }
}

/**
 * Answers one message of the Model Context Protocol, or several. Each stands alone: nothing is kept from one to the
 * next. Undefined when there is nothing to answer.
 */
export async function handleMcpBody(
  service: ControlApiService,
  rawBody: string,
  appVersion: string,
  caller: Caller,
): Promise<RpcAnswer | RpcAnswer[] | undefined> {
  let body: unknown
  try {
    body = JSON.parse(rawBody)
  } catch {
    return rpcError(null, PARSE_ERROR, 'Parse error')
  }
  const handle = (message: unknown) => handleOne(service, message, appVersion, caller)
  if (!Array.isArray(body)) return handle(body)
  const answers = (await Promise.all(body.map(handle))).filter(answer => answer !== undefined)
  return answers.length > 0 ? answers : undefined
}

async function handleOne(
  service: ControlApiService,
  message: unknown,
  appVersion: string,
  caller: Caller,
): Promise<RpcAnswer | undefined> {
  const { jsonrpc, id, method, params } = asRecord(message)
  if (jsonrpc !== '2.0' || typeof method !== 'string') {
    return rpcError(id, INVALID_REQUEST, 'Invalid JSON-RPC request')
  }
  // Nobody waits for an answer, and nothing is done for nobody.
  if (id === undefined) return undefined
  const known = asRecord(params)
  switch (method) {
    case 'initialize':
      return { jsonrpc, id, result: introduction(known['protocolVersion'], appVersion) }
    case 'ping':
      return { jsonrpc, id, result: {} }
    case 'tools/list':
      return { jsonrpc, id, result: { tools: TOOLS.map(({ run: _, ...tool }) => tool) } }
    case 'tools/call':
      try {
        return { jsonrpc, id, result: await callTool(service, known, caller) }
      } catch (error) {
        if (error instanceof InvalidParams) return rpcError(id, INVALID_PARAMS, error.message)
        const text = error instanceof Refusal ? `${error.code}: ${error.message}` : messageOf(error)
        return { jsonrpc, id, result: { content: [{ type: 'text', text }], isError: true } }
      }
    default:
      return rpcError(id, METHOD_NOT_FOUND, `Method not found: ${method}`)
  }
}

function introduction(wanted: unknown, version: string) {
  return {
    protocolVersion: PROTOCOL_VERSIONS.includes(wanted) ? wanted : PROTOCOL_VERSIONS[0],
    capabilities: { tools: { listChanged: false } },
    serverInfo: { name: 'orvane', title: 'Orvane', version },
    instructions: INSTRUCTIONS,
  }
}

async function callTool(service: ControlApiService, params: Fields, caller: Caller) {
  const { name, arguments: args, _meta: meta } = params
  const known = args ?? {}
  if (typeof name !== 'string' || !isRecord(known)) {
    throw new InvalidParams('tools/call needs name and an arguments object')
  }
  const tool = TOOLS.find(tool => tool.name === name)
  if (!tool) throw new InvalidParams(`Unknown tool: ${name}`)
  const answer = await runTool(tool, service, {
    ...caller,
    caller: callerIn(asRecord(meta), service) ?? caller.caller,
    args: withSessionId(known, service),
  })
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer, null, 1)
  return { content: [{ type: 'text', text }] }
}

/**
 * Codex says with each call for which conversation it is, and for a sub-agent's, in which one that was started. Its headers are
 * the same for all that run.
 */
function callerIn({ threadId, sessionId }: Fields, { sessionCalled }: ControlApiService): string | undefined {
  const ids = [threadId, sessionId].filter(id => typeof id === 'string')
  return ids.map(sessionCalled).find((session, index) => session !== ids[index])
}

/** An agent may know its own session by its conversation only. */
function withSessionId(args: Fields, { sessionCalled }: ControlApiService): Fields {
  const { session_id: id } = args
  return typeof id === 'string' ? { ...args, session_id: sessionCalled(id) } : args
}

async function runTool(tool: Tool, service: ControlApiService, input: ToolInput): Promise<unknown> {
  try {
    return await tool.run(service, input)
  } catch (error) {
    if (error instanceof Refusal) error.message = withFieldsOf(tool, error.message)
    throw error
  }
}

/** Refusals name the fields as the other API has them. */
function withFieldsOf({ inputSchema }: Tool, message: string): string {
  return Object.keys(inputSchema.properties).reduce((text, field) => {
    const name = field.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase())
    return name === field ? text : text.replace(new RegExp(`\\b${name}\\b`, 'g'), field)
  }, message)
}

function rpcError(id: unknown, code: number, message: string): RpcAnswer {
  return { jsonrpc: '2.0', id: id ?? null, error: { code, message } }
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
