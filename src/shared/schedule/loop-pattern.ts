import { RE2JS } from 're2js'

/**
 * The person's own pattern meets every line that a terminal prints. This engine takes no longer for an unlucky one;
 * the built-in one could stand still. Null for what it can't read, which counts as no pattern.
 */
export function readLoopPattern(pattern: string | undefined): RE2JS | null {
  if (!pattern?.trim()) return null
  try {
    return RE2JS.compile(pattern)
  } catch {
    return null
  }
}
