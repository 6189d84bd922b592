/*
 * Builds a test that says whether a path belongs to a secret. The constructor collects folders and
 * files below the home folder, the app's own data and places that environment variables can move.
 * `read` then resolves links among them and returns a function that compares text only, without
 * touching the disk. A path is protected when it equals or lies below one of these places, or when
 * its name alone gives it away.
 */
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { agyDataDir } from '../../agent-programs/agy/files'
import { claudeConfigDir } from '../../agent-programs/claude/files'
import { codexHome } from '../../agent-programs/codex/rollouts'
import { orvaneFolder } from '../../disk/orvane-folder'

/** Keys, sign-ins, browsers and histories, below the home folder. */
const IN_HOME = `
.ssh, .gnupg, .aws, .azure, .kube, .1password, .docker/config.json,
.netrc, .npmrc, .pypirc, .git-credentials, .zsh_history, .bash_history, .password-store, .pki, .mozilla, .var/app,
snap/chromium, snap/firefox, Library/Keychains, Library/Cookies, Library/Group Containers`
const IN_APPLICATION_SUPPORT = `
Google, Chromium, BraveSoftware, Arc, Firefox, 1Password, Orvane, Microsoft Edge`
/** In folders that may have been moved. */
const IN_CONFIG_HOME = `
google-chrome, google-chrome-beta, google-chrome-unstable, chromium, BraveSoftware, microsoft-edge,
microsoft-edge-beta, microsoft-edge-dev, vivaldi, opera, 1Password, gh, gcloud, op`
const IN_DATA_HOME = 'fish, keyrings, kwalletd, opencode/auth.json, opencode/mcp-auth.json'
const OF_ANTIGRAVITY =
  'oauth_creds.json, google_accounts.json, mcp-oauth-tokens.json, antigravity-oauth-token'

/**
 * Line breaks around the names are trimmed away. A list must not end in a comma: `join(folder,
 * '')` is the folder itself, which would then be protected as a whole.
 */
const below = (folder: string, names: string) => names.split(',').map(name => join(folder, name.trim()))

/**
 * Names here and in the patterns below must be lower-case, since they are compared with a
 * lower-cased path.
 */
const KEY_NAMES = new Set(['id_rsa', 'id_dsa', 'id_ecdsa', 'id_ed25519', 'credentials'])
const KEY_ENDING = /\.(?:pem|key|p12|pfx|keystore|jks)$/
/**
 * `.env` and `.env.local` match, `.env.example` doesn't. `.env.example.local` does, because the
 * exception holds only at the end of the name.
 */
const ENVIRONMENT = /^\.env(?:\.(?!(?:example|sample|template)$).*)?$/
const SECRET_FOLDERS = new Set(['.secret', '.secrets', '.env'])

/**
 * Two spellings of one name, in case or in Unicode composition, have to compare as equal, or
 * `.SSH` would slip past `.ssh` on a disk that ignores case.
 */
const comparable = (path: string) => path.normalize().toLowerCase()

export const isInside = (path: string, root: string): boolean => insideOf(root)(comparable(path))

/** The test of a path that was made comparable. */
function insideOf(root: string): (path: string) => boolean {
  // Without its trailing slashes the root `/` becomes empty, and so still holds whatever starts
  // with a slash.
  const outer = comparable(root).replace(/\/+$/, '')
  // The added slash keeps `/home/a/.sshx` out of `/home/a/.ssh`.
  return path => path === outer || path.startsWith(`${outer}/`)
}

/** Whether the name alone says that a file holds secrets. */
function nameIsProtected(path: string): boolean {
  const segments = path.split('/')
  const name = segments.at(-1)!
  return (
    ENVIRONMENT.test(name) ||
    KEY_NAMES.has(name) ||
    KEY_ENDING.test(name) ||
    name.startsWith('credentials.') ||
    /^service-account.*\.json$/.test(name) ||
    segments.some(segment => SECRET_FOLDERS.has(segment)) ||
    segments.slice(-2).join('/') === '.git/config'
  )
}

/** Tells which files never leave this computer. */
export class ProtectedPlaces {
  private readonly places: readonly string[]

  constructor(home: string, userData: string, env: NodeJS.ProcessEnv) {
    // The movable places are taken twice, with an empty environment and with the real one, so
    // files left in the usual folder stay protected after a move.
    this.places = [
      userData,
      ...below(home, IN_HOME),
      ...below(join(home, 'Library', 'Application Support'), IN_APPLICATION_SUPPORT),
      ...movablePlaces(home, {}),
      ...movablePlaces(home, env),
    ]
  }

  /** The test of a path, as the folders stand now: each of them may be a link to elsewhere. */
  async read(): Promise<(path: string) => boolean> {
    // A place that doesn't exist makes `realpath` fail. It then stands for itself, so one missing
    // folder doesn't reject the whole read.
    const real = await Promise.all(this.places.map(place => realpath(place).catch(() => place)))
    // Both spellings count, the one through the link and the one it leads to. A link that changes
    // later needs a new `read`.
    const places = [...new Set([...this.places, ...real])].map(insideOf)
    return path => {
      const asked = comparable(path)
      return nameIsProtected(asked) || places.some(holds => holds(asked))
    }
  }
}

/** What lies elsewhere when the environment says so. */
function movablePlaces(home: string, env: NodeJS.ProcessEnv): string[] {
  // With `||`, an empty variable counts as unset and the usual folder is taken.
  return [
    ...below(env['XDG_CONFIG_HOME'] || join(home, '.config'), IN_CONFIG_HOME),
    ...below(env['XDG_DATA_HOME'] || join(home, '.local', 'share'), IN_DATA_HOME),
    ...below(env['CLAUDE_CONFIG_DIR'] || home, '.claude.json'),
    ...below(claudeConfigDir(env, home), '.credentials.json'),
    ...below(codexHome(env, home), 'auth.json'),
    ...below(join(home, '.gemini'), OF_ANTIGRAVITY),
    ...below(agyDataDir(env, home), OF_ANTIGRAVITY),
    ...below(orvaneFolder(env, home), 'control-api.json, orch-token'),
  ]
}
