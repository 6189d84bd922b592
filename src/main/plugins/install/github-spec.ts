import { GITHUB_WEB_HOST, type GithubSpec } from '../../../shared/plugins/install'

const HOST = GITHUB_WEB_HOST.replaceAll('.', '\\.')
const LINK = new RegExp(
  `^(?:(?:(?:https?|git)://)?(?:www\\.)?${HOST}/|(?:ssh://)?git@${HOST}[:/])([^?#]*)`,
  'i',
)
const REPO = /^[A-Za-z0-9][A-Za-z0-9-]{0,38}\/(?!\.{1,2}$)[A-Za-z0-9._-]{1,100}$/
/** Git would take some others for options, or for several commits at once. */
const REF = /^(?!.*\.\.)[A-Za-z0-9][A-Za-z0-9._/-]{0,99}(?<!\/|\.lock)$/

/** The repository that a person has named: as owner/repo, with "@" and a branch, tag or commit behind it, or by a link. */
export function parseGithubSpec(value: unknown): GithubSpec | null {
  if (typeof value !== 'string') return null
  const text = value.trim().replace(/^github:/i, '')
  const path = LINK.exec(text)?.[1]
  const named = path === undefined ? text : specOfLink(path)
  const [repo, ref] = splitOnce(named, '@')
  const name = repo.replace(/\.git$/i, '')
  return REPO.test(name) && (ref === null || REF.test(ref)) ? { repo: name, ref } : null
}

/** What a link's path says in the short form. */
function specOfLink(path: string): string {
  const [owner = '', name = '', view, ...rest] = path.split('/').filter(Boolean)
  const repo = `${owner}/${name.replace(/\.git$/i, '')}`
  const ref = refIn(view, rest)
  return ref ? `${repo}@${ref}` : repo
}

function refIn(view: string | undefined, rest: string[]): string | undefined {
  // A branch's name may hold slashes, and the name of a file may follow it.
  if (view === 'tree' || view === 'commit') return rest.join('/')
  if (view === 'blob') return rest[0]
  if (view === 'releases' && rest[0] === 'tag') return rest[1]
}

function splitOnce(text: string, mark: string): [before: string, after: string | null] {
  const at = text.indexOf(mark)
  return at < 0 ? [text, null] : [text.slice(0, at), text.slice(at + 1)]
}
