import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { snapOf } from './browser-location'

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
  // Its snap was removed, and the profile with it.
  if (!existsSync(folder)) rmSync(folder, { force: true })
  // An earlier start ended between the two renamings below.
  if (!existsSync(folder) && existsSync(former)) renameSync(former, folder)
  if (!existsSync(folder)) {
    makeProfile(folder, program)
    return
  }
  const owner = profileOwner(folder)
  // Earlier versions had those of snaps here, too, where they can't be used.
  if (lstatSync(folder).isSymbolicLink() === Boolean(snapOf(program))) {
    if (owner === program) return
    if (!owner && isKnown) {
      writeFileSync(join(folder, OWNER), program)
      return
    }
  }
  for (const leftover of [next, former]) removeProfile(leftover)
  makeProfile(next, program)
  const stored = join(folder, PAGES_STORAGE)
  if (existsSync(stored)) cpSync(stored, join(next, PAGES_STORAGE), { recursive: true })
  renameSync(folder, former)
  renameSync(next, folder)
  removeProfile(former)
}

/** A snap may write to its own folder only, so there is a link to that one. */
function makeProfile(folder: string, program: string): void {
  const snap = snapOf(program)
  if (snap) {
    const common = join(homedir(), 'snap', snap, 'common')
    mkdirSync(common, { recursive: true })
    mkdirSync(dirname(folder), { recursive: true })
    symlinkSync(mkdtempSync(join(common, 'orvane-')), folder)
  }
  mkdirSync(join(folder, 'Default'), { recursive: true })
  writeFileSync(join(folder, OWNER), program)
}

export function removeProfile(folder: string): void {
  if (existsSync(folder)) rmSync(realpathSync(folder), { recursive: true, force: true, maxRetries: 10 })
  rmSync(folder, { force: true })
}
