import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { runGit } from '../../git'

const GIT_TIMEOUT_MS = 120_000
/** More than any plugin needs. A small repository can unfold to more than a disk holds. */
const MAX_CHECKOUT_BYTES = 1024 ** 3
const MAX_TREE_BYTES = 32 * 1024 * 1024
const MAX_DIFF_CHARS = 200_000
/** Pictures and the like could fill the whole of what is shown, so what runs comes before them. */
const SHOWN_FIRST = ['orvane-plugin.json', '*.[jt]s', '*.[cm][jt]s', '*.htm*', '*.json', '*.sh'].join('\n')
const COMMIT = /^[\da-f]{40,64}$/
/** Where people's own git may be that a short PATH doesn't name. */
const MORE_PATHS = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin']

type Take = (piece: Buffer) => 'enough' | 'more'

/** Runs the person's git; nothing that it finds in a repository, or that they have set up for their own, runs along. */
async function git(folder: string, args: string[], take?: Take): Promise<string> {
  const paths = [...(process.env['PATH'] ?? '').split(':'), ...MORE_PATHS]
  try {
    return await runGit(folder, ['-c', 'core.hooksPath=/dev/null', ...args], {
      signal: AbortSignal.timeout(GIT_TIMEOUT_MS),
      env: { GIT_TERMINAL_PROMPT: '0', PATH: paths.filter(Boolean).join(':') },
      take,
    })
  } catch (error) {
    if ((error as Error).name === 'TimeoutError') throw new Error('git did not end within 2 minutes')
    const lines = (error as Error).message.trim().split('\n')
    throw new Error(lines.slice(-3).join(' ').slice(0, 400), { cause: error })
  }
}

/** Fetches a repository, and none of its files yet. */
export async function cloneRepository(address: string, folder: string): Promise<void> {
  await git(dirname(folder), ['clone', '--quiet', '--no-checkout', '--', address, folder])
}

/** The commit that a branch, a tag or a commit's name means; of a branch and a tag with one name, the branch. */
export async function resolveCommit(folder: string, ref: string | null): Promise<string> {
  for (const name of ref === null ? ['HEAD'] : [`origin/${ref}`, ref]) {
    const found = await git(folder, ['rev-parse', '--verify', '--quiet', `${name}^{commit}`]).catch(() => '')
    if (COMMIT.test(found.trim())) return found.trim()
  }
  throw new Error('not found')
}

/**
 * A repository can say of its files that other bytes are to lie on the disk than the commit holds, and the person reads what the
 * commit holds. This comes before its own word.
 */
const AS_COMMITTED = '* -filter -working-tree-encoding -ident -text\n'

export async function checkOut(folder: string, commit: string): Promise<void> {
  await mkdir(join(folder, '.git/info'), { recursive: true })
  await writeFile(join(folder, '.git/info/attributes'), AS_COMMITTED)
  await git(folder, ['checkout', '--quiet', '--detach', commit])
}

/** Whether the files of a commit take more room than a plugin may. */
export async function isTooLarge(folder: string, commit: string): Promise<boolean> {
  let listed = 0
  let bytes = 0
  let unfinished = ''
  const isOver = () => listed > MAX_TREE_BYTES || bytes > MAX_CHECKOUT_BYTES
  await git(folder, ['ls-tree', '-r', '-l', commit], piece => {
    listed += piece.length
    const lines = (unfinished + piece.toString('latin1')).split('\n')
    unfinished = lines.pop()!
    for (const line of lines) bytes += Number(/^\d+ blob \w+ +(\d+)\t/.exec(line)?.[1] ?? 0)
    return isOver() ? 'enough' : 'more'
  })
  return isOver()
}

/** What changed between two commits, up to a limit; null when the first isn't there any more. */
export async function diffBetween(
  folder: string,
  from: string,
  to: string,
): Promise<{ diff: string; diffTruncated: boolean } | null> {
  try {
    await git(folder, ['cat-file', '-e', `${from}^{commit}`])
  } catch {
    return null
  }
  const order = join(folder, '.git/order')
  await writeFile(order, SHOWN_FIRST)
  const pieces: Buffer[] = []
  let bytes = 0
  // The repository says itself which files are no text, and with which programs they are shown. It could hide its code so.
  const options = ['--no-color', '--no-ext-diff', '--no-textconv', '--text', `-O${order}`]
  await git(folder, ['diff', ...options, from, to], piece => {
    pieces.push(piece)
    bytes += piece.length
    // No character takes more bytes for each code unit.
    return bytes > 3 * MAX_DIFF_CHARS ? 'enough' : 'more'
  })
  const diff = Buffer.concat(pieces).toString()
  return { diff: diff.slice(0, MAX_DIFF_CHARS), diffTruncated: diff.length > MAX_DIFF_CHARS }
}
