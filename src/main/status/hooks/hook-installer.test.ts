/*
 * Runs HookInstaller against a home folder made for each test, and checks the settings of Claude
 * Code and Codex that it leaves there after `install`, `verify` and `uninstall`. Many tests also
 * run the installed shell scripts, with HOME set to that folder, and read the events that these
 * drop into `.orvane/events`. A recurring pattern is to install twice before uninstalling: the
 * second run must not take our own entries for the person's.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DEFAULT_HOOK_INTEGRATION } from '../../../shared/records/settings'
import { HookInstaller, hookIntegrationAllowed } from './hook-installer'

/**
 * The defaults alone install nothing, as a test further down shows, so `enabled` has to be set.
 */
const ALL = { ...DEFAULT_HOOK_INTEGRATION, enabled: true }
const OFF = { installed: false }
/**
 * The command is awkward on purpose: a pipe, both kinds of quotes, a `$` and a comment at the end
 * that would swallow whatever is put behind it on the same line. `padding` stands for settings
 * beside the command that must survive.
 */
const STATUS_LINE = { type: 'command', command: `tr a-z A-Z | sed "s/$/ it's/" # mine`, padding: 0 }

let home: string
let root: string
let installer: HookInstaller
let log: ReturnType<typeof vi.spyOn>

beforeEach(() => {
  // The apostrophe and the spaces make every test check the quoting of paths, too.
  home = mkdtempSync(join(tmpdir(), "it's a home-"))
  root = join(home, '.orvane')
  installer = new HookInstaller(root, home)
  log = vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  log.mockRestore()
  rmSync(home, { recursive: true })
})

function write(path: string, text: string): void {
  mkdirSync(dirname(join(home, path)), { recursive: true })
  writeFileSync(join(home, path), text)
}
const read = (path: string) => readFileSync(join(home, path), 'utf8')
const writeSettings = (settings: object) => write('.claude/settings.json', JSON.stringify(settings))
const readSettings = () => JSON.parse(read('.claude/settings.json'))
const script = (name: string) => join(root, 'hooks', name)
const mode = (path: string) => statSync(join(home, path)).mode & 0o777

/** Runs a script as the agents do; answers what it prints. */
function runScript(command: string, args: string[], input = '', env: object = {}) {
  // The environment is built anew, not inherited, so that variables such as ORVANE_SPOOL from the
  // shell that runs the tests can't lead the scripts elsewhere.
  const result = spawnSync(command, args, {
    input,
    encoding: 'utf8',
    env: { PATH: process.env['PATH'], HOME: home, ...env },
  })
  // Holds for each run through this helper: a script of ours has to end with 0, even where it
  // can't tell anything.
  expect(result.status).toBe(0)
  return result.stdout
}
/**
 * Reading deletes nothing, so the events of earlier runs in the same test are counted again.
 */
const told = () =>
  readdirSync(join(root, 'events')).map(name => JSON.parse(read(join('.orvane/events', name))))

describe('Claude Code', () => {
  test('gets our hooks behind the person’s own, and loses only ours again', () => {
    const stop = { matcher: 'x', note: 1, hooks: [{ type: 'command', command: 'say done' }] }
    const settings = { model: 'opus', hooks: { Stop: [stop], PreToolUse: [stop], Other: [] }, zoom: 1 }
    writeSettings(settings)
    const { claudeHooks } = installer.install(ALL)
    installer.install(ALL)
    expect(claudeHooks).toEqual({ installed: true })
    const path = `"${script('claude-hook.sh')}"`
    // If the script is missing, the first test succeeds and the command ends with 0; otherwise the
    // script runs. The double quotes are needed for the home folder's spaces and apostrophe.
    const ours = { type: 'command', command: `[ ! -x ${path} ] || ${path}`, timeout: 5 }
    expect(readSettings().hooks.Stop).toEqual([stop, { matcher: '*', hooks: [ours] }])
    expect(readSettings().hooks.PreToolUse).toEqual([stop])
    expect(installer.verify()).toMatchObject({
      claudeHooks: { installed: true },
      claudeStatusLine: { installed: true },
    })

    const partly = readSettings()
    // One of six events is missing, and that is enough for the hooks not to count as installed.
    delete partly.hooks.SessionEnd
    writeSettings(partly)
    expect(installer.verify().claudeHooks).toEqual({ ...OFF, error: 'Only 5/6 events registered' })

    expect(installer.uninstall().claudeHooks).toEqual(OFF)
    expect(readSettings()).toEqual(settings)
    // `toEqual` ignores the order of keys, so it is compared separately.
    expect(Object.keys(readSettings())).toEqual(Object.keys(settings))
  })

  test('has the same settings to the byte after on and off, unless somebody changed them meanwhile', () => {
    // Parsing and writing this again would lose the tab, the line break and the last digits of the
    // number, so the comparison below holds only if the original text itself is put back.
    const before = '{ "big": 12345678901234567890,\n\t"statusLine": {"type":"command", "command":"a"} }'
    write('.claude/settings.json', before)
    for (let start = 0; start < 2; start++) installer.install(ALL)
    installer.uninstall()
    expect(read('.claude/settings.json')).toBe(before)

    installer.install(ALL)
    // From here the old text can't simply be put back, as that would lose `model`. The number is
    // already rounded by this parsing, hence 12345678901234567000 below.
    writeSettings({ ...readSettings(), model: 'opus' })
    // A later start has something to mend.
    rmSync(join(root, 'hooks'), { recursive: true })
    // Puts another home path into the installed commands. They must still be known as ours, or
    // they would stay behind after uninstalling.
    const moved = read('.claude/settings.json').replaceAll(home, '/home/before')
    write('.claude/settings.json', moved)
    installer.install(ALL)
    installer.uninstall()
    const statusLine = { type: 'command', command: 'a' }
    expect(readSettings()).toEqual({ big: 12345678901234567000, statusLine, model: 'opus' })
  })

  test('finds nothing to run, and no error, once Orvane has been deleted', () => {
    installer.install(ALL)
    const [{ hooks }] = readSettings().hooks.Stop
    runScript('/bin/sh', ['-c', hooks[0].command], '{"a":1}')
    expect(told()).toHaveLength(1)
    rmSync(root, { recursive: true })
    // Called directly because `runScript` doesn't return what goes to stderr, which must be empty
    // as well.
    const { status, stderr } = spawnSync('/bin/sh', ['-c', hooks[0].command], { encoding: 'utf8' })
    expect([status, stderr]).toEqual([0, ''])
  })

  test('without settings gets some, and none of ours stay', () => {
    installer.install(ALL)
    expect(Object.keys(readSettings())).toEqual(['hooks', 'statusLine'])
    // There were no settings before, so there is nothing to back up.
    expect(existsSync(join(root, 'backups'))).toBe(false)
    installer.uninstall()
    expect(readSettings()).toEqual({})
  })

  test('keeps the person’s status line at work, and gets it back whole', () => {
    writeSettings({ statusLine: STATUS_LINE })
    const { command } = STATUS_LINE
    for (let start = 0; start < 2; start++) {
      // On the second round the settings hold our wrapper, yet `wrapped` must still name the
      // person's command.
      expect(installer.install(ALL).claudeStatusLine).toEqual({ installed: true, wrapped: command })
    }
    const { statusLine } = readSettings()
    expect(statusLine.padding).toBe(0)
    const payload = '{"model":{"display_name":"Opus"}}'
    // The payload went through the person's pipeline: `tr` made it upper case and `sed` added "
    // it's" to the line.
    expect(runScript('/bin/sh', ['-c', statusLine.command], payload).trim()).toBe(
      `${payload.toUpperCase()} it's`,
    )
    // What is told is the payload as it came in, not what the status line printed.
    expect(told()).toEqual([{ orvane: { source: 'claude-statusline' }, payload: JSON.parse(payload) }])
    // Where nothing can be told, it is still drawn.
    const nowhere = { ORVANE_SPOOL: '/dev/null/events' }
    // No folder can be made below `/dev/null`, so telling is bound to fail here.
    expect(runScript('/bin/sh', ['-c', statusLine.command], 'x', nowhere)).toMatch(/^X it's/)
    expect(installer.verify().claudeStatusLine).toEqual({ installed: true, wrapped: command })

    installer.uninstall()
    expect(readSettings()).toEqual({ statusLine: STATUS_LINE })
  })

  test('says in which session its agent was started', () => {
    installer.install(ALL)
    // The stray quote must not reach the file, where it would break the JSON that `told` parses.
    runScript(script('claude-hook.sh'), [], '{"a":1}', { ORVANE_SESSION_ID: 'session-1"' })
    expect(told()).toEqual([{ orvane: { source: 'claude-hook', session: 'session-1' }, payload: { a: 1 } }])
  })

  // The first `display_name` wins, even with blanks around its colon and with another one on a
  // later line. Without any, "claude" is shown.
  test.each([
    ['{"a":{"display_name" : "Opus 4"},\n"display_name":"x"}', 'Opus 4'],
    ['{}', 'claude'],
  ])('shows its model where the person has no status line: %s', (payload, shown) => {
    installer.install(ALL)
    expect(runScript(script('claude-statusline.sh'), [], payload)).toBe(shown)
  })

  test('is left alone while its settings can’t be read or the status line can’t be saved', () => {
    // Settings that don't parse may be in the middle of an edit, so they are reported and left
    // exactly as they are.
    write('.claude/settings.json', '{ not yet')
    expect(installer.install(ALL).claudeHooks.error).toMatch(/JSON/)
    expect(installer.verify().claudeStatusLine).toMatchObject({ ...OFF, error: expect.any(String) })
    expect(read('.claude/settings.json')).toBe('{ not yet')

    writeSettings({ statusLine: STATUS_LINE })
    // A folder in the place of the state file makes saving fail. The hooks don't need that file
    // and go in, but the status line isn't replaced while the person's command can't be kept.
    mkdirSync(join(root, 'hook-state.json'))
    const { claudeHooks, claudeStatusLine } = installer.install(ALL)
    expect(claudeHooks).toEqual({ installed: true })
    expect(claudeStatusLine).toMatchObject({ ...OFF, error: expect.any(String) })
    expect(readSettings().statusLine).toEqual(STATUS_LINE)
  })

  test('gets its status line back later when that failed at first', () => {
    writeSettings({ statusLine: STATUS_LINE })
    installer.install(ALL)
    const settings = read('.claude/settings.json')
    // The failed attempt must not throw away the saved status line, since the second `uninstall`
    // needs it.
    write('.claude/settings.json', '{')
    expect(installer.uninstall().claudeStatusLine.error).toBeDefined()
    write('.claude/settings.json', settings)
    installer.uninstall()
    expect(readSettings()).toEqual({ statusLine: STATUS_LINE })
  })
})

describe('Codex', () => {
  // The arguments are put into the array as they are, so a caller brings the comma along, as in `,
  // "x"`.
  const notify = (...args: string[]) => `notify = ["/bin/sh", "${join(home, 'notify.sh')}"${args.join('')}]`

  // The configurations are functions because this table is built before `beforeEach` has set
  // `home`.
  test.each<[string, () => string]>([
    ['without a notify', () => '# Mine\n\nmodel = "gpt-5"\n\n[tui]\nnotify = ["a"]\n'],
    ['with nothing but a comment', () => '# Mine'],
    ['with only tables', () => '# Mine\n\n[tui]\nx = 1\n'],
    ['that is empty', () => ''],
    ['with a notify', () => `model = "gpt-5"\n${notify()}\n[tui]\n`],
    ['with blanks and a comment behind it', () => `  notify=[ "a" ] # [not a list\nmodel = "gpt-5"`],
    ['with single quotes', () => "notify = ['/bin/sh', 'C:\\x']\n"],
    ['with lines that end as on Windows', () => 'model = "gpt-5"\r\nnotify = ["a"]\r\n[tui]\r\n'],
    ['with a notify that Codex can’t run', () => 'notify = "a"\n'],
  ])('has the same configuration to the byte after on and off: %s', (_, config) => {
    const before = config()
    write('.codex/config.toml', before)
    for (let start = 0; start < 2; start++) expect(installer.install(ALL).codexNotify.installed).toBe(true)
    expect(installer.verify().codexNotify.installed).toBe(true)
    // Makes sure that the file was really changed; otherwise getting the same bytes back would
    // prove nothing.
    expect(read('.codex/config.toml')).not.toBe(before)
    expect(installer.uninstall().codexNotify).toEqual(OFF)
    expect(read('.codex/config.toml')).toBe(before)
    expect(installer.verify().codexNotify).toEqual(OFF)
  })

  test('tells us of a turn, and the person’s own program too', () => {
    // The person's program writes each argument followed by a bar, so the order and the borders of
    // the arguments can be seen.
    write('notify.sh', `printf '%s|' "$@" >"$HOME/heard"`)
    write('.codex/config.toml', notify(`, "it's \\"me\\""`))
    const { codexNotify } = installer.install(ALL)
    expect(codexNotify.wrapped).toBe(`/bin/sh ${join(home, 'notify.sh')} it's "me"`)
    runScript('/bin/sh', [script('codex-notify.sh'), '{"type":"x"}'])
    // The person's own argument comes first and the payload last, each still in one piece despite
    // the quotes and the blank.
    expect(read('heard')).toBe(`it's "me"|{"type":"x"}|`)
    expect(told()).toEqual([{ orvane: { source: 'codex-notify' }, payload: { type: 'x' } }])
    // Removed so that the next read shows a new run, in which our part can't write its event.
    rmSync(join(home, 'heard'))
    runScript('/bin/sh', [script('codex-notify.sh'), '{}'], '', { ORVANE_SPOOL: '/dev/null/events' })
    expect(read('heard')).toContain('{}')
  })

  // Each case fails at a different place. An array or a string over several lines doesn't parse
  // from its first line alone. A quoted key isn't matched as a `notify` line. In the `text` case a
  // line matches, but the parsed file has no such key. In the last array case `[1],` looks like
  // the first table, so the search ends before it gets to `notify`.
  test.each([
    ['notify = [\n  "a",\n]\n', 'notify spans multiple lines; refusing to edit config.toml automatically'],
    ['notify = """\n[x]"""\n', 'notify spans multiple lines; refusing to edit config.toml automatically'],
    ['"notify" = ["a"]\n', 'notify could not be found in config.toml; refusing to edit it automatically'],
    [
      'text = """\nnotify = ["a"]\n"""\n',
      'notify could not be found in config.toml; refusing to edit it automatically',
    ],
    [
      'x = [\n[1],\n]\nnotify = ["a"]\n',
      'notify could not be found in config.toml; refusing to edit it automatically',
    ],
    ['model = gpt-5\n', expect.stringMatching(/^config.toml could not be read: /)],
  ])('refuses what it can’t edit safely: %j', (config, error) => {
    write('.codex/config.toml', config)
    expect(installer.install(ALL).codexNotify).toEqual({ ...OFF, error })
    // Taking out reports no error, unlike putting in, and the file must be the same after both.
    expect(installer.uninstall().codexNotify).toEqual(OFF)
    expect(read('.codex/config.toml')).toBe(config)
  })

  test('keeps a notify that took the place of ours', () => {
    write('.codex/config.toml', 'notify = ["a"]\n')
    installer.install(ALL)
    // The path of our script stands only in the comment, so a search in the text of the line would
    // wrongly take this `notify` for ours.
    const config = `notify = ["b"] # was ${JSON.stringify(script('codex-notify.sh'))}\n`
    write('.codex/config.toml', config)
    expect(installer.verify().codexNotify.installed).toBe(false)
    installer.uninstall()
    expect(read('.codex/config.toml')).toBe(config)
  })

  test('is skipped where it isn’t installed', () => {
    // The test's home has no `.codex` folder, and the installer must not make one.
    const skipped = { ...OFF, skipped: true, skipReason: 'Codex is not installed on this machine' }
    expect(installer.install(ALL).codexNotify).toEqual(skipped)
    expect(installer.verify().codexNotify).toEqual(skipped)
    expect(existsSync(join(home, '.codex'))).toBe(false)
  })
})

describe('in a home folder that had another path', () => {
  const config = () => `notify = ["/bin/sh", "${join(home, 'notify.sh')}"]\n`

  test.each(['now', 'by an earlier version'])('what is ours is not taken for the person’s: %s', when => {
    // The old path is a link to the same home, so the first installer writes into the very files
    // that the second one finds, but with the old path in every command.
    const old = `${home}-old`
    symlinkSync(home, old)
    try {
      writeSettings({ statusLine: STATUS_LINE })
      write('.codex/config.toml', config())
      write('notify.sh', 'printf x >>"$HOME/heard"')
      new HookInstaller(join(old, '.orvane'), old).install(ALL)
      // Here the saved state names our own scripts as the person's originals. The real ones are
      // then unknown, so the expected result is a home without a status line or `notify`, and
      // "Opus" as the plain display.
      if (when !== 'now') {
        const { command } = readSettings().statusLine
        const codexNotifyOriginal = ['/bin/sh', join(old, '.orvane/hooks/codex-notify.sh')]
        const state = { claudeStatusLineOriginal: command, codexNotifyOriginal }
        write('.orvane/hook-state.json', JSON.stringify(state))
      }
      installer.install(ALL)

      expect(readSettings().hooks.Stop).toHaveLength(1)
      // The old path is the present one with `-old` behind it, so it can be searched for without
      // hitting the new commands.
      expect(read('.claude/settings.json') + read('.codex/config.toml')).not.toContain(old)
      const payload = '{"display_name":"Opus"}'
      const shown = runScript('/bin/sh', ['-c', readSettings().statusLine.command], payload).trim()
      expect(shown).toBe(when === 'now' ? `${payload.toUpperCase()} it's` : 'Opus')
      runScript('/bin/sh', [script('codex-notify.sh'), '{}'])
      expect(existsSync(join(home, 'heard'))).toBe(when === 'now')
      // One event from the status line and one from `notify`: a wrapped script of ours would have
      // added more.
      expect(told()).toHaveLength(2)

      installer.uninstall()
      expect(readSettings()).toEqual(when === 'now' ? { statusLine: STATUS_LINE } : {})
      expect(read('.codex/config.toml')).toBe(when === 'now' ? config() : '')
    } finally {
      // The link lies beside the home folder, not in it, so `afterEach` wouldn't remove it. Only
      // the link goes, not what it points to.
      rmSync(old)
    }
  })
})

test('a command of the person’s that leads back to our scripts runs once, and the agents in it are heard', () => {
  // The way back leads through `link`, a path that doesn't show that the script is ours. Without a
  // stop, script and command would call each other for ever.
  write('status.sh', `printf x >>"$HOME/ran"; exec sh "$HOME/link/claude-statusline.sh"`)
  write('notify.sh', `printf x >>"$HOME/ran"; exec sh "$HOME/link/codex-notify.sh" "$@"`)
  writeSettings({ statusLine: { type: 'command', command: `sh "$HOME/status.sh"` } })
  write('.codex/config.toml', `notify = ["/bin/sh", "${join(home, 'notify.sh')}"]\n`)
  installer.install(ALL)
  symlinkSync(join(root, 'hooks'), join(home, 'link'))
  expect(runScript(script('claude-statusline.sh'), [], '{"display_name":"Opus"}')).toBe('Opus')
  runScript('/bin/sh', [script('codex-notify.sh'), '{}'])
  // One `x` from each of the two commands.
  expect(read('ran')).toBe('xx')
  // Both scripts run twice, once from outside and once from within the person's command, and tell
  // each time: 2 + 2.
  expect(told()).toHaveLength(4)
})

test('only what is on is installed', () => {
  const nothing = { claudeHooks: OFF, claudeStatusLine: OFF, codexNotify: OFF }
  expect(installer.install(DEFAULT_HOOK_INTEGRATION)).toEqual(nothing)
  // Not even `.orvane` is made while everything is off.
  expect(readdirSync(home)).toEqual([])
  installer.install({ ...ALL, claudeHooks: false, codexNotify: false })
  expect(Object.keys(readSettings())).toEqual(['statusLine'])
})

test('the person’s files keep their mode and stay behind their links, and the first ones are kept', () => {
  write('dotfiles/settings.json', '{"model":"opus"}')
  // A mode that a newly written file would hardly get by default, so a replaced file would show.
  chmodSync(join(home, 'dotfiles/settings.json'), 0o640)
  mkdirSync(join(home, '.claude'))
  symlinkSync('../dotfiles/settings.json', join(home, '.claude/settings.json'))
  installer.install(ALL)
  installer.uninstall()
  installer.install(ALL)
  expect(lstatSync(join(home, '.claude/settings.json')).isSymbolicLink()).toBe(true)
  expect(mode('dotfiles/settings.json')).toBe(0o640)
  // No temporary file may stay beside the target of the link.
  expect(readdirSync(join(home, 'dotfiles'))).toEqual(['settings.json'])
  // The backup still holds the text from before the first of the two installs.
  expect(read('.orvane/backups/claude-settings.json.original')).toBe('{"model":"opus"}')
})

test('nobody else can read what the agents tell, whoever made the folder first', () => {
  // The folder exists with wider rights, so passing a mode when making it isn't enough; the
  // installer has to narrow it.
  mkdirSync(root, { mode: 0o755 })
  writeSettings({ statusLine: STATUS_LINE })
  installer.install(ALL)
  runScript(script('claude-hook.sh'), [], '{"prompt":"secret"}')
  const [event] = readdirSync(join(root, 'events'))
  const modes = ['', 'hooks', 'events', 'backups', 'hook-state.json', `events/${event}`].map(path =>
    mode(join('.orvane', path)),
  )
  expect(modes).toEqual([0o700, 0o700, 0o700, 0o700, 0o600, 0o600])

  // An agent may be the first to make it.
  renameSync(root, join(home, 'moved'))
  runScript(join(home, 'moved/hooks/claude-hook.sh'), [], '{}')
  expect([mode('.orvane'), mode('.orvane/events')]).toEqual([0o700, 0o700])
})

test('events that nobody took are deleted after ten minutes, by the scripts and by the next start', () => {
  installer.install(ALL)
  const spool = join(root, 'events')
  const leave = (name: string, minutesAgo: number) => {
    writeFileSync(join(spool, name), '')
    // Real time, as the shell scripts compare with the system's clock. 12 and 8 minutes lie on
    // either side of the limit.
    const time = Date.now() / 1000 - minutesAgo * 60
    utimesSync(join(spool, name), time, time)
  }
  leave('ev-old', 12)
  leave('ev-young', 8)
  leave('other', 12)
  runScript(script('claude-hook.sh'), [], '{}')
  // Three files lay there; the run adds its own event and deletes `ev-old`, which makes three
  // again. `other` stays in spite of its age, because the scripts only clear names of events.
  expect(readdirSync(spool)).toHaveLength(3)
  expect(readdirSync(spool)).toEqual(expect.arrayContaining(['ev-young', 'other']))
  // Brings the three down to two, and the young event has to be among those that stay.
  installer.pruneSpool()
  expect(readdirSync(spool)).toHaveLength(2)
  expect(readdirSync(spool)).toContain('ev-young')
})

// Either test variable forbids installing, and ORVANE_ALLOW_HOOK_INSTALL lifts that again.
test.each([
  [{}, true],
  [{ ORVANE_TEST_USERDATA: '/x' }, false],
  [{ ORVANE_TEST_HEADLESS: '1' }, false],
  [{ ORVANE_TEST_USERDATA: '/x', ORVANE_ALLOW_HOOK_INSTALL: '1' }, true],
])('a start with %j may install: %s', (env, allowed) => {
  expect(hookIntegrationAllowed(env)).toBe(allowed)
})

test('the scripts are plain shell', () => {
  installer.install(ALL)
  // `-n` makes the shell parse a script without running it, so this finds errors of syntax only.
  for (const name of readdirSync(join(root, 'hooks'))) execFileSync('/bin/sh', ['-n', script(name)])
})
