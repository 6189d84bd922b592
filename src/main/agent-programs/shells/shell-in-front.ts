import { readFrontPrograms } from '../front-programs'

/**
 * For each terminal whether a shell takes what is typed, its own or another one started inside it; null when that cannot
 * be read. `shells` are the terminals by their shell's process.
 */
export async function readShellsInFront(
  shells: ReadonlyMap<number, string>,
): Promise<Map<string, boolean> | null> {
  const fronts = await readFrontPrograms(shells)
  return fronts && new Map([...fronts].map(([id, { reader }]) => [id, reader === 'shell']))
}
