import {
  chmodSync,
  constants,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  rmSync,
} from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { HookInstallState, HookTargetState } from '../../../shared/agent-hooks'
import type { HookIntegrationSettings } from '../../../shared/records/settings'
import { asRecord, isRecord, type JsonRecord } from '../../disk/json-record'
import { spoolFolder } from '../../disk/orvane-folder'
import { readTextFile, replaceFile } from '../../disk/replace-file'
import { CLAUDE_HOOK_EVENTS, countHooks, withHooks, withoutHooks } from './claude-settings'
import { findNotify, notifyLine, withNotify } from './codex-config'
import { HOOK_MARKER, hookScripts } from './hook-scripts'
import { type HookState, HookStateFile, isTexts } from './hook-state'

const SPOOL_MAX_AGE_MS = 10 * 60_000
const IN_ANY_HOME = '/.orvane/hooks/'
const NO_CODEX: HookTargetState = {
  installed: false,
  skipped: true,
  skipReason: 'Codex is not installed on this machine',
}

/** A test must not change the settings of whoever runs it. */
export function hookIntegrationAllowed(env: NodeJS.ProcessEnv): boolean {
  if (env['ORVANE_ALLOW_HOOK_INSTALL'] === '1') return true
  return !env['ORVANE_TEST_USERDATA'] && !env['ORVANE_TEST_HEADLESS']
}

/**
 * Enters our scripts where Claude Code and Codex name the programs that they tell what happens, and takes them out
 * again. What the person had there keeps working, and is put back as it was.
 */
export class HookInstaller {
  /** Where the scripts leave what they were told. */
  readonly spoolDir: string
  private readonly claudeSettings: string
  private readonly codexConfig: string
  private readonly state: HookStateFile

  constructor(
    /** Holds everything of ours; nobody else may look into it. */
    private readonly root: string,
    homeFolder: string,
  ) {
    this.spoolDir = spoolFolder(root)
    this.claudeSettings = join(homeFolder, '.claude', 'settings.json')
    this.codexConfig = join(homeFolder, '.codex', 'config.toml')
    this.state = new HookStateFile(root, this.isOurCommand, this.isOurNotify)
  }

  /** Can be repeated: it adds or mends what is missing, and leaves targets that are off as they are. */
  install(settings: HookIntegrationSettings): HookInstallState {
    const nothing = { installed: false }
    const state = { claudeHooks: nothing, claudeStatusLine: nothing, codexNotify: nothing }
    if (!settings.enabled) return state
    this.writeScripts(this.state.read())
    return {
      claudeHooks: settings.claudeHooks
        ? attempt('Claude hooks install', () => this.installClaudeHooks())
        : nothing,
      claudeStatusLine: settings.claudeStatusLine
        ? attempt('Claude statusLine install', () => this.installClaudeStatusLine())
        : nothing,
      codexNotify: settings.codexNotify
        ? attempt('Codex notify install', () => this.installCodexNotify())
        : nothing,
    }
  }

  uninstall(): HookInstallState {
    const claude = attempt('Claude uninstall', () => this.uninstallClaude())
    const codexNotify = attempt('Codex notify uninstall', () => this.uninstallCodex())
    const { codexNotifyOriginal, codexNotifyLine, ...claudeState } = this.state.read()
    // What could not be put back is kept for the next time.
    this.persist({
      ...(claude.error !== undefined && claudeState),
      ...(codexNotify.error !== undefined && { codexNotifyOriginal, codexNotifyLine }),
    })
    return { claudeHooks: claude, claudeStatusLine: claude, codexNotify }
  }

  /** What stands on disk now. */
  verify(): HookInstallState {
    const { claudeStatusLineOriginal, codexNotifyOriginal } = this.state.read()
    let settings: JsonRecord = {}
    const claude = attempt('Claude check', () => {
      settings = this.readClaudeSettings()
      return { installed: false }
    })
    const events = countHooks(settings, this.isOurScriptPath)
    const partial = events > 0 && events < CLAUDE_HOOK_EVENTS.length
    return {
      claudeHooks: {
        ...claude,
        installed: events === CLAUDE_HOOK_EVENTS.length,
        ...(partial && { error: `Only ${events}/${CLAUDE_HOOK_EVENTS.length} events registered` }),
      },
      claudeStatusLine: {
        ...claude,
        installed: this.isOurCommand(asRecord(settings['statusLine'])['command']),
        ...wrapped(claudeStatusLineOriginal),
      },
      codexNotify: attempt('Codex check', () => {
        const config = readTextFile(this.codexConfig)
        if (config === null) return NO_CODEX
        const installed = this.isOurNotify(findNotify(config)?.value)
        return { installed, ...wrapped(codexNotifyOriginal?.join(' ')) }
      }),
    }
  }

  /** What was told while nobody listened is old news. */
  pruneSpool(maxAgeMs = SPOOL_MAX_AGE_MS): void {
    if (!existsSync(this.spoolDir)) return
    try {
      for (const name of readdirSync(this.spoolDir)) this.removeIfOlder(join(this.spoolDir, name), maxAgeMs)
    } catch (error) {
      console.error('[HookInstaller] Spool prune failed:', error)
    }
  }

  writeScripts({ claudeStatusLineOriginal, codexNotifyOriginal }: HookState): void {
    for (const folder of [this.root, this.scriptFolder, this.spoolDir]) this.preparePrivate(folder)
    const scripts = hookScripts({ statusLine: claudeStatusLineOriginal, notify: codexNotifyOriginal })
    for (const [name, text] of Object.entries(scripts)) {
      const path = join(this.scriptFolder, name)
      // An agent may be about to run it.
      replaceFile(path, text, 0o755)
      chmodSync(path, 0o755)
    }
  }

  private installClaudeHooks(): HookTargetState {
    this.backupOnce(this.claudeSettings, 'claude-settings.json')
    const script = inDoubleQuotes(this.script('claude-hook.sh'))
    // Claude Code would tell of an error at each prompt, once Orvane has been deleted.
    const command = `[ ! -x ${script} ] || ${script}`
    this.enterClaudeSettings(withHooks(this.readClaudeSettings(), command, this.isOurScriptPath))
    return { installed: true }
  }

  private installClaudeStatusLine(): HookTargetState {
    this.backupOnce(this.claudeSettings, 'claude-settings.json')
    const settings = this.readClaudeSettings()
    const { statusLine } = settings
    let state = this.state.read()
    if (isRecord(statusLine) && !this.isOurCommand(statusLine['command'])) {
      const { claudeStatusLineOriginal: _, ...others } = state
      const { type, command } = statusLine
      const isCommand = type === 'command' && typeof command === 'string'
      state = {
        ...others,
        claudeStatusLine: statusLine,
        ...(isCommand && { claudeStatusLineOriginal: command }),
      }
      // Before anything is displaced: what isn't saved could not be put back.
      this.state.write(state)
    }
    this.writeScripts(state)
    const command = inDoubleQuotes(this.script('claude-statusline.sh'))
    // The person's other members say how it looks.
    const look = asRecord(state.claudeStatusLine)
    this.enterClaudeSettings({ ...settings, statusLine: { ...look, type: 'command', command } })
    return { installed: true, ...wrapped(state.claudeStatusLineOriginal) }
  }

  private installCodexNotify(): HookTargetState {
    const config = readTextFile(this.codexConfig)
    if (config === null) return NO_CODEX
    this.backupOnce(this.codexConfig, 'codex-config.toml')
    const found = findNotify(config)
    const edited = withNotify(config, notifyLine(['/bin/sh', this.script('codex-notify.sh')]))
    let state = this.state.read()
    if (found && !this.isOurNotify(found.value)) {
      const { codexNotifyOriginal: _, ...others } = state
      state = {
        ...others,
        codexNotifyLine: found.line,
        ...(isTexts(found.value) && { codexNotifyOriginal: found.value }),
      }
      this.state.write(state)
    }
    this.writeScripts(state)
    if (edited !== config) replaceFile(this.codexConfig, edited)
    return { installed: true, ...wrapped(state.codexNotifyOriginal?.join(' ')) }
  }

  private uninstallClaude(): HookTargetState {
    const { claudeStatusLine, claudeStatusLineOriginal: command, claudeSettings } = this.state.read()
    if (claudeSettings && readTextFile(this.claudeSettings) === claudeSettings.written) {
      replaceFile(this.claudeSettings, claudeSettings.before)
      return { installed: false }
    }
    const settings = this.readClaudeSettings()
    const edited = withoutHooks(settings, this.isOurScriptPath)
    if (this.isOurCommand(asRecord(edited['statusLine'])['command'])) {
      const original = claudeStatusLine ?? (command === undefined ? undefined : { type: 'command', command })
      const { statusLine: _, ...others } = edited
      replaceFile(this.claudeSettings, textOf(original ? { ...edited, statusLine: original } : others))
    } else if (edited !== settings) replaceFile(this.claudeSettings, textOf(edited))
    return { installed: false }
  }

  private uninstallCodex(): HookTargetState {
    const config = readTextFile(this.codexConfig)
    // What can't be edited is no trouble unless our script is in it.
    if (!config || !this.isOurScriptPath(config) || !this.isOurNotify(findNotify(config)?.value))
      return { installed: false }
    const { codexNotifyLine, codexNotifyOriginal } = this.state.read()
    const original = codexNotifyLine ?? (codexNotifyOriginal ? notifyLine(codexNotifyOriginal) : null)
    replaceFile(this.codexConfig, withNotify(config, original))
    return { installed: false }
  }

  private readClaudeSettings(): JsonRecord {
    const text = readTextFile(this.claudeSettings)
    if (!text?.trim()) return {}
    const settings: unknown = JSON.parse(text)
    if (!isRecord(settings)) throw new Error('settings.json holds no settings')
    return settings
  }

  /** Remembers the person's text: ours has none of their formatting, and rounds large numbers. */
  private enterClaudeSettings(settings: JsonRecord): void {
    if (isDeepStrictEqual(settings, this.readClaudeSettings())) return
    const text = readTextFile(this.claudeSettings)
    const { claudeSettings, ...state } = this.state.read()
    const original = this.isOurScriptPath(text) ? null : text
    const before = claudeSettings?.written === text ? claudeSettings.before : original
    const written = textOf(settings)
    this.persist({ ...state, ...(typeof before === 'string' && { claudeSettings: { before, written } }) })
    replaceFile(this.claudeSettings, written)
  }

  private persist(state: HookState): void {
    try {
      this.preparePrivate(this.root)
      this.state.write(state)
    } catch (error) {
      console.error('[HookInstaller] Failed to persist state:', error)
    }
  }

  private backupOnce(file: string, label: string): void {
    const backups = join(this.root, 'backups')
    try {
      const text = readTextFile(file)
      // Ours is in it already, so it isn't the original.
      if (text === null || this.isOurScriptPath(text)) return
      this.preparePrivate(this.root)
      this.preparePrivate(backups)
      copyFileSync(file, join(backups, `${label}.original`), constants.COPYFILE_EXCL)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return
      console.error(`[HookInstaller] Backup failed for ${label}:`, error)
    }
  }

  private get scriptFolder(): string {
    return join(this.root, 'hooks')
  }

  private script(name: string): string {
    return join(this.scriptFolder, name)
  }

  /** Also one from before the home folder got another path. */
  private readonly isOurScriptPath = (text: unknown): boolean =>
    typeof text === 'string' &&
    Object.keys(hookScripts({})).some(name => {
      const path = this.script(name)
      return [path, inDoubleQuotes(path), IN_ANY_HOME + name].some(one => text.includes(one))
    })

  private readonly isOurCommand = (command: unknown): boolean =>
    this.isOurScriptPath(command) || (typeof command === 'string' && command.includes(HOOK_MARKER))

  private readonly isOurNotify = (value: unknown): boolean => {
    const name = 'codex-notify.sh'
    const isOurs = (word: string) =>
      word === this.script(name) || word.endsWith(IN_ANY_HOME + name) || word.includes(HOOK_MARKER)
    return isTexts(value) && value.some(isOurs)
  }

  /** It may have been made by somebody who didn't care who reads it. */
  private preparePrivate(folder: string): void {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    chmodSync(folder, 0o700)
  }

  private removeIfOlder(path: string, maxAgeMs: number): void {
    try {
      if (Date.now() - lstatSync(path).mtimeMs > maxAgeMs) rmSync(path, { recursive: true })
    } catch {
      // Somebody else has taken it.
    }
  }
}

/** One agent's trouble keeps nothing from the others. */
function attempt(what: string, step: () => HookTargetState): HookTargetState {
  try {
    return step()
  } catch (error) {
    console.error(`[HookInstaller] ${what} failed:`, error)
    return { installed: false, error: error instanceof Error ? error.message : String(error) }
  }
}

const textOf = (settings: JsonRecord) => `${JSON.stringify(settings, null, 2)}\n`

const wrapped = (command: string | undefined) => (command ? { wrapped: command } : {})

/** As one word of a shell command. */
function inDoubleQuotes(path: string): string {
  return `"${path.replace(/["$`\\]/g, '\\$&')}"`
}
