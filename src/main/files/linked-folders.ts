import { realpath, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { inTime } from '../disk/in-time'
import { findRealPath } from '../disk/paths'
import { runInFolder, type SearchTime } from './search-time'
import { asPattern, isLeftOut, LEFT_OUT } from './walk'

/** A folder to be searched without following links. */
export interface Place {
  /** From the folder that the person searches; empty for that one itself. */
  below: string
  /** Folders in it that are searched by themselves, as paths from there. */
  without: readonly string[]
}

/**
 * The real folders of one search. Links may lead to each other in circles, so each is searched once, and only if no other one
 * that was searched holds it.
 */
class SearchedFolders {
  private readonly folders: string[] = []

  /** Answers whether it is still to be searched, and counts it from then on. */
  take(folder: string): boolean {
    const isDone = this.folders.some(done => {
      const inside = pathInside(done, folder)
      return inside !== null && !inside.split('/').some(isLeftOut)
    })
    if (!isDone) this.folders.push(folder)
    return !isDone
  }

  /** Those that lie in a folder, as paths from there. */
  inside(folder: string): string[] {
    return this.folders.flatMap(done => pathInside(folder, done) || [])
  }
}

/** Null when it lies elsewhere; empty for the folder itself. */
function pathInside(folder: string, path: string): string | null {
  if (path === folder) return ''
  const start = folder.endsWith('/') ? folder : `${folder}/`
  return path.startsWith(start) ? path.slice(start.length) : null
}

/**
 * Searches a folder, and then what links in it lead to, save those to folders around it: one to "/" would be followed through the
 * whole computer. `search` gets each folder, and `searchFiles` the links to single files;
 * both answer whether that is enough.
 */
export async function searchAlsoLinked(
  folder: string,
  time: SearchTime,
  search: (place: Place) => Promise<boolean>,
  searchFiles: (links: string[]) => Promise<boolean> | boolean,
): Promise<void> {
  const searched = new SearchedFolders()
  const top = (await findRealPath(folder)) ?? folder
  const places = [{ below: '', real: top }]
  searched.take(top)
  for (const { below, real } of places) {
    const place = { below, without: searched.inside(real) }
    const [isEnough, links] = await Promise.all([search(place), findLinks(folder, place, time)])
    if (isEnough) return
    const found = await Promise.all(links.map(link => lookBehind(join(folder, link), time)))
    const files = links.filter((_, index) => found[index]?.isFile)
    if (files.length > 0 && (await searchFiles(files))) return
    for (const [index, link] of links.entries()) {
      const behind = found[index]
      if (!behind || behind.isFile || isLeftOut(basename(link))) continue
      const isAround = pathInside(behind.real, top) !== null
      if (!isAround && searched.take(behind.real)) places.push({ below: link, real: behind.real })
    }
  }
}

async function lookBehind(link: string, time: SearchTime): Promise<{ isFile: boolean; real: string } | null> {
  const look = async () => {
    const status = await stat(link)
    const isFile = status.isFile()
    return isFile || status.isDirectory() ? { isFile, real: await realpath(link) } : 'nothing'
  }
  const found = await inTime(link, () => look().catch(() => 'nothing' as const))
  if (found === null) time.isCutShort = true
  return found === 'nothing' ? null : found
}

/** Links in a place that people look into, as paths from the searched folder. */
async function findLinks(folder: string, { below, without }: Place, time: SearchTime): Promise<string[]> {
  const names = ['.?*', ...LEFT_OUT].flatMap(name => ['-o', '-name', name]).slice(1)
  const paths = without.flatMap(path => ['-o', '-path', `./${asPattern(path)}`])
  const leftOut = ['-type', 'd', '(', ...names, ...paths, ')', '-prune']
  const command = ['find', '.', ...leftOut, '-o', '-type', 'l', '-print0']
  const output: Buffer[] = []
  const keep = (piece: Buffer) => {
    output.push(piece)
    return false
  }
  await runInFolder(join(folder, below), command, keep, time)
  const links = Buffer.concat(output).toString().split('\0').slice(0, -1)
  return links.map(link => join(below, link)).sort()
}
