/*
 * Checks how texts and keys fare with programs other than agents: shells and commands that ask
 * something, a pager, unusual prompts, start files that wait for an answer, and fish. Each test
 * opens a real shell, brings it into the state in question and waits until the screen shows it,
 * since a text sent sooner would meet another state. Then it sends a text and looks at the
 * refusal, the screen or the files on disk. Programs that may be missing on a machine are left out
 * there.
 */
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { isInstalled } from '../../../test/is-installed'
import { startService } from '../control-api/test-service'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

const ASKING = [
  ['bash', 'rm -i dist/made', /remove .*\?$/],
  ['zsh -f', 'rm dist/*', /\[yn\]\?$/],
  [
    'tmux -S ~/tmux -f /dev/null new bash \\; set destroy-unattached on \\; set status off',
    'rm -i dist/made',
    /remove .*\?$/,
  ],
] as const

// The first word of the command line is the program to look for, so the long tmux line is kept or
// dropped by “tmux” alone.
test.each(ASKING.filter(([shell]) => isInstalled(shell.split(' ')[0]!)))(
  'the command that follows is no answer to what %s was asked by “%s”',
  async (shell, command, question) => {
    const { service, folder, mirror, openShell } = startService()
    const id = await openShell()
    const { sendInput } = service.work
    const made = join(folder, 'dist', 'made')
    mkdirSync(dirname(made))
    writeFileSync(made, '')
    // With exec the new shell takes the place of the first one, so no outer shell waits behind it.
    await sendInput(id, { text: `exec ${shell}` })
    await eventually(() => expect(mirror.screen(id).at(-1)).toMatch(/[$%#]$/))
    await sendInput(id, { text: command })
    await eventually(() => expect(mirror.screen(id).at(-1)).toMatch(question))
    expect(service.descriptions.getSession(id).awaitingInput).toBe(true)
    // rm and zsh both take an answer that begins with y for a yes, so this command, if typed here,
    // would delete the file. That the file still exists afterwards shows that nothing got through.
    await expect(sendInput(id, { text: 'yarn --version' })).rejects.toMatchObject({ code: 'awaiting_input' })
    expect(existsSync(made)).toBe(true)
    await sendInput(id, { text: 'y' })
    await eventually(() => expect(existsSync(made)).toBe(false))
    expect(service.descriptions.getSession(id).awaitingInput).toBe(false)
  },
)

test.runIf(isInstalled('less'))('a pager takes keys, and no text', async () => {
  const { service, mirror, openShell } = startService()
  const id = await openShell()
  const { sendInput } = service.work
  // 200 lines are more than the screen holds, so less stays open and shows its colon.
  writeFileSync(join(homedir(), 'long'), 'line\n'.repeat(200))
  await sendInput(id, { text: 'cat ~/long | less' })
  await eventually(() => expect(mirror.screen(id).at(-1)).toBe(':'))
  // The same letter is refused as a text and accepted as a key: as a key it is clearly meant for
  // the pager.
  await expect(sendInput(id, { text: 'q' })).rejects.toMatchObject({ code: 'awaiting_input' })
  await sendInput(id, { keys: ['q'] })
  await eventually(() => expect(mirror.screen(id).at(-1)).toBe('$'))
  await sendInput(id, { text: 'echo on$((1))' })
  await eventually(() => expect(mirror.screen(id)).toContain('on1'))
})

/** Behind what the service writes itself. */
const addToStartFile = (line: string) => appendFileSync(join(homedir(), '.bash_profile'), `${line}\n`)

test('a shell whose prompt looks like no other gets what it is opened with', async () => {
  const { service, mirror } = startService()
  // Two usual signs of a waiting shell are gone: the prompt ends in a colon as a question does,
  // and bash no longer announces bracketed paste.
  addToStartFile(`bind 'set enable-bracketed-paste off'; PS1='shop, now: '`)
  const { session, promptSent } = await service.work.openSession({
    workspaceId: 'w',
    prompt: 'echo on$((1))',
    client: 'me',
  })
  expect(promptSent).toBe(true)
  await eventually(() => expect(mirror.screen(session.id)).toContain('on1'))
})

test('whoever writes to an agent that has yet to start hears what is asked before', async () => {
  const { service, mirror } = startService()
  // The start file runs before the first prompt, so its question holds up the shell and claude
  // can't have started yet.
  addToStartFile(`read -rp 'Attach to [1]: '`)
  const { session } = await service.work.openSession({ workspaceId: 'w', command: 'claude', client: 'me' })
  await eventually(() => expect(mirror.screen(session.id)).toContain('Attach to [1]:'))
  await expect(service.work.sendInput(session.id, { text: 'Build it' })).rejects.toMatchObject({
    code: 'awaiting_input',
    message: expect.stringContaining('“Attach to [1]:”'),
  })
})

test.runIf(isInstalled('fish'))('whoever types tabs into fish hears that they are missing', async () => {
  const { service, folder, mirror, openShell } = startService()
  const id = await openShell()
  const { sendInput } = service.work
  expect(await sendInput(id, { text: 'exec fish' })).not.toHaveProperty('note')
  await eventually(() => expect(mirror.screen(id).at(-1)).toMatch(/[>#]$/))
  // The quoted text holds a real line break and a real tab. The break arrives and the tab doesn't,
  // so the file reads “all:”, then “make” without its indent, and the note has to say so.
  const { note } = await sendInput(id, { text: "printf 'all:\n\tmake' > Makefile" })
  await eventually(() => expect(readFileSync(join(folder, 'Makefile'), 'utf8')).toBe('all:\nmake'))
  expect(note).toContain('tabs')
})
