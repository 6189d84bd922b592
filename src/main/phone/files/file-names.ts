/*
 * Walks down a folder and collects the relative paths that contain the query, passing over
 * protected places and left-out folders. The nested calls share one result list, one visit counter
 * and one deadline, so the limits hold for the search as a whole. A folder that can't be read is
 * skipped, and what was found by then is still returned.
 */
import { lstat, opendir, realpath, stat } from 'node:fs/promises'
import { isAbsolute, join, normalize } from 'node:path'
import { inTime } from '../../disk/in-time'
import { isLeftOut } from '../../files/walk'
import { isInside, type ProtectedPlaces } from './protected-places'

const LIMITS = { results: 30, visits: 20_000, ms: 2000 }

/**
 * Makes `RÉSUMÉ` match `résumé`, whichever way the accents are encoded.
 */
const comparable = (text: string) => text.normalize().toLowerCase()

/** The files below a folder whose name or path holds the query, for who names one in a message. Never a secret. */
export async function phoneFileNames(
  folder: string,
  query: string,
  protectedPlaces: ProtectedPlaces,
  limits = LIMITS,
): Promise<string[]> {
  const wanted = comparable(query)
  if (wanted === '' || !isAbsolute(folder)) return []
  const root = normalize(folder)
  const realRoot = await inTime(root, () => realpath(root).catch(() => null))
  if (!realRoot) return []
  const isProtected = await protectedPlaces.read()
  if (isProtected(root) || isProtected(realRoot)) return []

  const found: string[] = []
  const end = performance.now() + limits.ms
  let visits = 0
  const isOver = () => found.length >= limits.results || visits >= limits.visits || performance.now() >= end

  const walk = async (below: string): Promise<void> => {
    for await (const entry of await opendir(join(root, below))) {
      if (isOver()) return
      visits++
      const { name } = entry
      const path = below ? `${below}/${name}` : name
      // Tests both spellings, since the root may itself be reached through a link. As a function
      // it runs just for folders to enter and for names that match.
      const hides = () => isProtected(join(root, path)) || isProtected(join(realRoot, path))
      // Some file systems don't tell the kind.
      const isKnown = entry.isFile() || entry.isDirectory() || entry.isSymbolicLink()
      const kind = isKnown ? entry : await lstat(join(root, path))
      if (kind.isDirectory()) {
        if (!isLeftOut(name) && !hides()) await walk(path).catch(() => {})
      } else if (comparable(path).includes(wanted) && !hides()) {
        // Links to folders are neither entered nor listed, so the walk can't go round in circles.
        if (kind.isFile() || (kind.isSymbolicLink() && (await leadsToFile(path))))
          found.push(path.normalize())
      }
    }
  }
  const leadsToFile = async (path: string): Promise<boolean> => {
    const target = await realpath(join(root, path)).catch(() => null)
    if (!target || !isInside(target, realRoot) || isProtected(target)) return false
    return (await stat(target).catch(() => null))?.isFile() === true
  }
  await walk('').catch(() => {})
  return found
}
