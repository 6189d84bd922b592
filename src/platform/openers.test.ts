/*
 * Runs the real openers against small shell scripts that take the place of the system's commands.
 * Each test gets a fresh folder at the front of PATH, and the scripts there append their arguments
 * to one file, which the tests compare with what should have been handed over. The platform is
 * passed in, so the macOS and Linux ways are both tested on either system.
 */
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Openers, openWithSystem } from './openers'

let folder: string
/** Stands in for the system's opener: writes down its arguments and ends with a status. */
const opener = (name: string, status = 0) => {
  // `for a` without a list goes through the script's arguments, one line each, so an argument
  // split on the way would show as two. The path is filled in on the call, so `folder` must be set
  // by then.
  const script = `#!/bin/sh\nfor a; do printf '%s\\n' "$a" >> '${folder}/opened'; done\nexit ${status}\n`
  writeFileSync(join(folder, name), script, { mode: 0o755 })
}
/**
 * The last newline leaves an empty string at the end, which is cut off. Throws ENOENT when no
 * script ran.
 */
const opened = () => readFileSync(join(folder, 'opened'), 'utf8').split('\n').slice(0, -1)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'openers-'))
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test.each([
  { platform: 'linux', command: 'xdg-open', reveal: (file: string) => [join(file, '..')] },
  { platform: 'darwin', command: 'open', reveal: (file: string) => ['-R', file] },
] as const)('$command gets what to open as one argument, whatever it holds', async system => {
  opener(system.command)
  // No file manager that selects files.
  writeFileSync(join(folder, 'dbus-send'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  const openers = new Openers(openWithSystem(system.platform))
  const file = join(folder, '$(touch x) "a" b.txt')
  writeFileSync(file, '')
  expect(await openers.openAddress('https://example.org/a?b=1&c=$(touch x)')).toBe('')
  expect(await openers.openPath(file)).toBe('')
  expect(await openers.revealFile(file)).toBe('')
  // Only the address changes, since parsing it as a URL turns its space into %20. On Linux the
  // failed `dbus-send` leads to `xdg-open` with the parent folder.
  expect(opened()).toEqual(['https://example.org/a?b=1&c=$(touch%20x)', file, ...system.reveal(file)])
})

test('on Linux, a file is selected in its folder by a file manager that can', async () => {
  opener('dbus-send')
  const file = join(folder, 'a, b.txt')
  writeFileSync(file, '')
  expect(await new Openers(openWithSystem('linux')).revealFile(file)).toBe('')
  expect(opened().slice(-3)).toEqual([
    'org.freedesktop.FileManager1.ShowItems',
    `array:string:file://${folder}/a%2C%20b.txt`,
    'string:',
  ])
})

test('on macOS, the person’s browser runs beside the copy of it that draws the windows', async () => {
  opener('open')
  const openers = new Openers(openWithSystem('darwin'))
  const application = '/Applications/Google Chrome.app'
  const program = `${application}/Contents/MacOS/Google Chrome`
  expect(await openers.openOwnBrowser(program)).toBe('')
  expect(await openers.openOwnBrowser(program, 'https://example.org/')).toBe('')
  // Everything after `.app` is cut from the program's path. Without an address nothing follows
  // `--args`.
  const start = ['-n', '-a', application, '--args']
  expect(opened()).toEqual([...start, ...start, 'https://example.org/'])
})

test('the address of a file shows it in its folder, and never opens or runs it', async () => {
  opener('open')
  const openers = new Openers(openWithSystem('darwin'))
  const file = join(folder, 'run me.command')
  writeFileSync(file, '', { mode: 0o755 })
  const { href, pathname } = pathToFileURL(file)
  // All three come to the same path: parsing lowers the scheme and drops `localhost`, the fragment
  // is ignored, and this machine's own name is removed first.
  for (const address of [href, `FILE://localhost${pathname}#L3`, `file://${hostname()}${pathname}`])
    expect(await openers.openAddress(address)).toBe('')
  expect(opened()).toEqual(Array(3).fill(['-R', file]).flat())

  expect(await openers.openAddress(`file://elsewhere${pathname}`)).toContain('this machine')
  expect(await openers.openAddress(`${href}.gone`)).toContain('gone')
  // Still three calls of two arguments: both refusals came before any command was started.
  expect(opened()).toHaveLength(6)
})

test('a document is opened, and what would run is shown in its folder', async () => {
  opener('open')
  const openers = new Openers(openWithSystem('darwin'))
  const file = (name: string, mode = 0o644) => {
    writeFileSync(join(folder, name), '', { mode })
    return join(folder, name)
  }
  const link = join(folder, 'notes')
  symlinkSync(file('hidden.command'), link)
  // One for each reason: the execute bits, an ending in any case, and a link whose own name is
  // harmless but whose target's isn't.
  const programs = [file('tool', 0o755), file('Menu.Desktop'), link]
  // A folder has execute bits too, but only those of files count.
  const documents = [file('a.md'), folder]
  for (const path of [...programs, ...documents]) expect(await openers.openDocument(path)).toBe('')
  expect(opened()).toEqual([...programs.flatMap(path => ['-R', path]), ...documents])
})

test('what cannot be opened is answered as a text', async () => {
  opener('xdg-open', 3)
  const openers = new Openers(openWithSystem('linux'))
  expect(await openers.openAddress('odd:thing')).toContain('odd:thing')
  expect(opened()).toEqual(['odd:thing'])

  expect(await openers.openAddress('--help')).toContain('--help')
  expect(await openers.openPath(join(folder, 'gone'))).toContain('gone')
  expect(await openers.revealFile('relative')).toContain('relative')
  // None of the three got as far as the opener: `--help` is no URL, one path is missing and the
  // other isn't absolute.
  expect(opened()).toHaveLength(1)

  vi.stubEnv('PATH', '/nowhere')
  expect(await openers.openAddress('https://example.org')).toContain('xdg-open')
})

test('a file on a disk that is gone is opened by nobody, and holds nothing up', async () => {
  opener('xdg-open')
  const looks: string[] = []
  const openers = new Openers(openWithSystem('linux'), async path => {
    looks.push(path)
    return null
  })
  const ways = [
    openers.openAddress('file:///gone/a'),
    openers.openPath('/gone/a'),
    openers.openDocument('/gone/a'),
  ]
  expect(await Promise.all(ways)).toEqual(Array(3).fill('/gone/a does not answer. Its disk may be gone.'))
  // One look each: `openDocument` gives up after the first instead of going on to check for a
  // program.
  expect(looks).toEqual(Array(3).fill('/gone/a'))
  expect(() => opened()).toThrow('ENOENT')
})
