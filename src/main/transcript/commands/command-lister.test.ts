import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ChatCommand } from '../../../shared/conversation/chat-command'
import { createChatCommandLister } from './command-lister'
import { ancestorsToRepoRoot, skillsIn } from './search'

const disk = vi.hoisted(() => ({ silent: '', asked: 0 }))
vi.mock('node:fs/promises', async load => {
  const real = await load<typeof import('node:fs/promises')>()
  const readdir = async (path: string) => {
    if (path !== disk.silent) return real.readdir(path)
    disk.asked++
    return new Promise(() => {})
  }
  return { ...real, readdir }
})

let root: string
let home: string
let project: string

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'commands-'))
  home = join(root, 'home')
  project = join(root, 'work', 'app')
  mkdirSync(join(project, '.git'), { recursive: true })
  mkdirSync(home)
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(root, { recursive: true })
})

function write(path: string, text: string | object): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, typeof text === 'string' ? text : JSON.stringify(text))
}
const skill = (description: string, more = '') =>
  `---\ndescription: ${description}\n${more}\n---\nRead this.\n`

const lister = (claudeConfig = join(home, '.claude')) =>
  createChatCommandLister({
    home,
    claudeConfigDir: () => claudeConfig,
    codexHome: () => join(home, '.codex'),
  })
const own = (commands: readonly ChatCommand[]) => commands.filter(command => command.source !== 'builtin')

test("Claude Code: the user's, the project's and the plugins' commands, then the built-in ones", async () => {
  const config = join(home, '.claude')
  write(join(config, 'skills/review/SKILL.md'), skill('My review'))
  write(join(config, 'skills/hidden/SKILL.md'), skill('Not for people', 'user-invocable: off'))
  write(join(config, 'skills/Synced/inner/SKILL.md'), skill('Someone else keeps these'))
  write(join(config, 'skills/group/deep/SKILL.md'), skill('Too deep'))
  write(join(project, 'lib/.claude/skills/lint/SKILL.md'), 'Lints everything\n')
  write(join(project, '.claude/skills/review/SKILL.md'), skill('The review of the project'))
  write(join(project, '..', '.claude/skills/outside/SKILL.md'), skill('Outside of the repository'))
  write(join(config, 'commands/git/tidy.md'), '\n\nTidy the branch\n')
  write(join(config, 'commands/a/b/c/three.md'), 'Three folders down')
  write(join(config, 'commands/a/b/c/d/four.md'), 'Four folders down')
  write(join(project, '.claude/commands/deploy.md'), skill('Deploy'))
  const plugin = join(root, 'plugins/tools')
  write(join(plugin, 'skills/scan/SKILL.md'), skill('Scan', 'name: deep-scan'))
  write(join(plugin, 'commands/go.md'), skill('Go'))
  write(join(config, 'settings.json'), {
    enabledPlugins: { 'tools@market': true, 'other@market': 'true', 'gone@market': true },
  })
  write(join(config, 'plugins/installed_plugins.json'), {
    plugins: { 'tools@market': [{ installPath: plugin }], 'other@market': [{ installPath: plugin }] },
  })
  write(join(home, '.claude.json'), {
    skillUsage: { review: { usageCount: 4 }, compact: { usageCount: 2 }, lint: { usageCount: 0 }, go: 3 },
  })

  const commands = await lister()('claude', join(project, 'lib'))
  expect(own(commands)).toEqual([
    { name: 'review', description: 'My review', source: 'skill', uses: 4 },
    { name: 'lint', description: 'Lints everything', source: 'project' },
    { name: 'a:b:c:three', description: 'Three folders down', source: 'command' },
    { name: 'git:tidy', description: 'Tidy the branch', source: 'command' },
    { name: 'deploy', description: 'Deploy', source: 'project' },
    { name: 'tools:deep-scan', description: 'Scan', source: 'skill' },
    { name: 'tools:go', description: 'Go', source: 'command' },
  ])
  const builtins = commands.slice(7)
  expect(builtins).toHaveLength(99)
  expect(builtins.map(command => command.name)).not.toContain('review')
  expect(builtins.filter(({ name }) => ['config', 'model', 'compact'].includes(name))).toEqual([
    { name: 'compact', description: expect.any(String), source: 'builtin', uses: 2 },
    { name: 'config', description: expect.any(String), source: 'builtin', terminal: 'always' },
    { name: 'model', description: 'Set the AI model', source: 'builtin', terminal: 'bare' },
  ])
})

test('Codex: the built-in commands, then the skills that say what they do', async () => {
  write(join(project, '.agents/skills/a/b/review/SKILL.md'), skill('Review by the rules'))
  write(join(project, '.codex/skills/silent/SKILL.md'), 'No description')
  write(join(home, '.agents/skills/mine/SKILL.md'), skill('Mine'))
  write(join(home, '.codex/skills/.system/made/SKILL.md'), skill('Comes with Codex'))
  mkdirSync(join(home, '.codex/skills/linked'))
  symlinkSync(join(home, '.agents/skills/mine/SKILL.md'), join(home, '.codex/skills/linked/SKILL.md'))

  const commands = await lister()('codex', project)
  expect(commands.slice(0, 57).every(command => command.source === 'builtin')).toBe(true)
  expect(commands.slice(57)).toEqual([
    { name: 'review', description: 'Review by the rules', source: 'skill', trigger: '$' },
    { name: 'mine', description: 'Mine', source: 'skill', trigger: '$' },
    { name: 'made', description: 'Comes with Codex', source: 'skill', trigger: '$' },
  ])
})

test('damaged settings and a named pipe under the name of a skill never fail or hold up a listing', async () => {
  const config = join(root, 'elsewhere')
  write(join(config, 'settings.json'), '{"enabledPlugins": ')
  write(join(config, '.claude.json'), { skillUsage: { stats: { usageCount: 1 } } })
  mkdirSync(join(config, 'skills/pipe'), { recursive: true })
  execFileSync('mkfifo', [join(config, 'skills/pipe/SKILL.md')])
  symlinkSync(join(root, 'nowhere'), join(config, 'skills/broken'))

  const commands = await lister(config)('claude')
  expect(own(commands)).toEqual([])
  expect(commands.find(command => command.uses)?.name).toBe('stats')
})

test('a skill on a network disk that is gone is left out, and holds nothing up', async () => {
  vi.useFakeTimers()
  write(join(project, '.claude/skills/lint/SKILL.md'), 'Lints everything')
  disk.silent = join(project, '.claude/skills/far')
  mkdirSync(disk.silent)
  const listing = lister()('claude', project)
  await vi.waitFor(() => expect(disk.asked).toBe(1))
  await vi.advanceTimersByTimeAsync(3000)
  expect(own(await listing).map(command => command.name)).toEqual(['lint'])
})

test('a listing is kept for 30 seconds', async () => {
  vi.useFakeTimers()
  const list = lister()
  const first = await list('claude', project)
  write(join(project, '.claude/commands/new.md'), 'New')
  vi.advanceTimersByTime(29_999)
  expect(await list('claude', project)).toBe(first)
  vi.advanceTimersByTime(1)
  expect(own(await list('claude', project)).map(command => command.name)).toEqual(['new'])
})

test('a search ends when its folders are used up', async () => {
  for (const name of ['a', 'b', 'c']) write(join(root, 'skills', name, 'SKILL.md'), skill(name))
  const budget = { folders: 3 }
  expect(await skillsIn(join(root, 'skills'), budget, 1, false)).toHaveLength(2)
  expect(budget.folders).toBe(0)
})

test('the project folders end at the root of the repository, 20 folders up or at the home folder', async () => {
  const deep = (count: number) => join(project, ...Array<string>(count).fill('d'))
  expect(await ancestorsToRepoRoot(join(project, 'src'), home)).toEqual([join(project, 'src'), project])
  expect(await ancestorsToRepoRoot(deep(19), home)).toHaveLength(20)
  expect(await ancestorsToRepoRoot(deep(20), home)).toEqual([deep(20)])
  mkdirSync(join(root, '.git'))
  expect(await ancestorsToRepoRoot(join(home, 'notes'), home)).toEqual([join(home, 'notes')])
})
