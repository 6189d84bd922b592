import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Names the program that the profile belongs to. */
const OWNER = 'orvane-browser'
const PAGES_STORAGE = 'Default/Local Storage'

export function profileOwner(folder: string): string | undefined {
  try {
    return readFileSync(join(folder, OWNER), 'utf8')
  } catch {
    // Earlier versions noted none.
    return undefined
  }
}

/**
 * Makes a profile ready for a program. A browser refuses what a newer one has used, so another program gets a new profile,
 * and only what the pages have stored goes along. `isKnown`: a profile without a note belongs to the program.
 */
export function prepareProfile(folder: string, program: string, isKnown: boolean): void {
  const next = `${folder}.next`
  const former = `${folder}.former`
  // An earlier start ended between the two renamings below.
  if (!existsSync(folder) && existsSync(former)) renameSync(former, folder)
  const owner = profileOwner(folder)
  if (owner === program) return
  if (!existsSync(folder) || (!owner && isKnown)) {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, OWNER), program)
    return
  }
  for (const leftover of [next, former]) rmSync(leftover, { recursive: true, force: true })
  mkdirSync(join(next, 'Default'), { recursive: true })
  const stored = join(folder, PAGES_STORAGE)
  if (existsSync(stored)) cpSync(stored, join(next, PAGES_STORAGE), { recursive: true })
  writeFileSync(join(next, OWNER), program)
  renameSync(folder, former)
  renameSync(next, folder)
  rmSync(former, { recursive: true, force: true, maxRetries: 3 })
}
