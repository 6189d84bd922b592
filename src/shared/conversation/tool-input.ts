import type { ToolPart } from './turns'

/** The arguments of a tool call; empty when they are no JSON object. */
export function readToolInput({ input }: Pick<ToolPart, 'input'>): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(input)
    return typeof value === 'object' && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : {}
  } catch {
    return {}
  }
}

/** The file that a tool call names. */
export function toolFile(tool: string, input: Readonly<Record<string, unknown>>): string | null {
  const path =
    input['file_path'] ?? input['notebook_path'] ?? (tool === 'view_image' ? input['path'] : undefined)
  return typeof path === 'string' && path.trim() !== '' ? path : null
}
