/** A setting's value, or null when there is none; placeholders stand in angle brackets. */
export function usableText(value: unknown): string | null {
  if (typeof value !== 'string' || value.startsWith('<')) return null
  return value.trim() || null
}

export const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'] as const
