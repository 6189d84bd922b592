/*
 * Runs the built application against real git repositories in a temporary home, with scripted
 * agents in its terminals. Before each test a bare repository, a clone of it and one worktree per
 * agent are made, then described in a config file that the application reads at its start. The
 * helpers share `home`, `app` and `page`, so the home must exist before git runs, and the
 * application must run before anything is pressed. Tests act through the page as a person would,
 * change files behind its back, and then ask git itself for the outcome.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { freePort, TestApplication } from './application'
import { PRIMARY } from './keys'
import { newHome, removeHome } from './test-home'

/**
 * Each name serves as branch, worktree folder, workspace id and workspace name at once, so
 * `inHome('one')` is also where branch `one` is checked out.
 */
const AGENTS = ['one', 'two', 'three'] as const
/**
 * A leading dash may be read as an option, brackets as a pattern, and the line break splits any
 * list that is read by lines. Staging, diffs and comments must all carry this name unchanged.
 */
const ODD = '-[x] "a b"\n한글.ts'
/** Hears what it is sent, as a line of JSON. */
const SCRIPT = `import { appendFileSync } from 'node:fs'
export default async agent => {
  for (;;) appendFileSync('heard', JSON.stringify(await agent.message()) + '\\n')
}`

let home: string
let app: TestApplication
let page: Page

const inHome = (...path: string[]) => join(home, ...path)
/**
 * Runs without a shell, so odd names and messages arrive as they are. HOME makes git read the
 * `.gitconfig` of the test. A failing git throws here, and what comes back still ends in its line
 * break.
 */
const git = (place: string, ...args: string[]) =>
  execFileSync('git', ['-C', inHome(place), ...args], {
    encoding: 'utf8',
    env: { ...process.env, HOME: home },
    stdio: ['ignore', 'pipe', 'ignore'],
  })
/**
 * Replaces the whole file. An empty `place` means the home folder itself, as `join` passes over
 * empty parts.
 */
const write = (place: string, name: string, text: string) => writeFileSync(inHome(place, name), text)
const idOf = (name: string) => `${name}-0000000000`

const named = async (name: string, role = 'button') =>
  (await page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`))!
/** Nothing can be pressed while the panel reads the folder. */
const ready = async (name: string, role?: string) => {
  const button = await named(name, role)
  // Asks in the page again and again about the element already found, until it can be pressed.
  await page.waitForFunction(button => !button.matches(':disabled'), {}, button)
  return button
}
const press = async (name: string, role?: string) => (await ready(name, role)).click()
/** By its id: what a row is called says also what its agent does. */
const openSession = (name: string) => page.locator(`[data-session-item="${idOf(name)}"]`).click()
/**
 * Looks through the text of the whole document, including what is hidden or out of view. Text on
 * the page before an action satisfies it at once, so it should name something that only the action
 * brings.
 */
const shows = (text: string) =>
  page.waitForFunction(text => document.body.textContent.includes(text), {}, text)

/**
 * The keys go to whatever has the focus, so callers put it into the commit message first.
 */
async function commitByKeys(): Promise<void> {
  await page.keyboard.down(PRIMARY)
  await page.keyboard.press('Enter')
  await page.keyboard.up(PRIMARY)
}

/**
 * Waits until the latest dialog bears this title and only then presses its button, so that an
 * answer can't go to the dialog before it. While there is none, `box` is undefined and the wait
 * goes on.
 */
async function answer(title: string, button: string): Promise<{ message: string; detail?: string }> {
  let box: { title: string; message: string; detail?: string } | undefined
  await app.until(async () => {
    box = (await app.tell({ do: 'dialogs' })).dialogs.at(-1)
    return box?.title === title
  }, title)
  await app.tell({ do: 'answer', button })
  return box!
}

beforeEach(async () => {
  home = newHome()
  // Git makes no commit without a name and an email. The branch has to be called `main`, because
  // the push below and the `baseBranch` of the worktrees say so.
  write('', '.gitconfig', '[user]\nname = me\nemail = me\n[init]\ndefaultBranch = main\n')
  write('', 'script.mjs', SCRIPT)
  git('', 'init', '-q', '--bare', 'shared')
  git('', 'clone', '-q', 'shared', 'shop')
  // The agents write `heard` into their own folders. Worktrees share this exclude file, so it
  // counts as a change in none of them, and "No changes" can appear.
  write('shop', '.git/info/exclude', 'heard')
  // Line n reads `line n`, so a test knows which text an edit replaces and a diff shows as
  // removed.
  const lines = Array.from({ length: 30 }, (_, line) => `line ${line + 1}\n`).join('')
  for (const name of ['prices', ODD]) write('shop', name, lines)
  git('shop', 'add', '.')
  git('shop', 'commit', '-qm', 'first')
  git('shop', 'push', '-q', 'origin', 'main')
  // Comes after the first commit, since a new branch needs one to start from.
  for (const name of AGENTS) git('shop', 'worktree', 'add', '-q', '-b', name, inHome(name))

  const workspace = (name: string) => ({
    ...{ id: name, name, path: inHome(name), createdAt: 1 },
    sessions: [{ id: idOf(name), name: `agent ${name}`, cwd: inHome(name), type: 'regular' }],
  })
  const worktree = (name: string) => ({
    ...workspace(name),
    ...{ parentWorkspaceId: 'shop', branchName: name, baseBranch: 'main' },
  })
  const settings = {
    ...{ showHomeWorkspace: false, defaultShell: '/bin/bash', hasCompletedOnboarding: true },
    controlApi: { enabled: true, port: await freePort() },
  }
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const records = { workspaces: [workspace('shop'), ...AGENTS.map(worktree)], settings }
  // Has to be written before the start, for the application to find its workspaces and settings
  // there.
  writeFileSync(join(userData, 'config.json'), JSON.stringify(records))
  app = await TestApplication.start({
    userData,
    env: {
      HOME: home,
      ORVANE_HOME: inHome('.orvane'),
      CLAUDE_CONFIG_DIR: '',
      ORVANE_AGENT_SCRIPT: inHome('script.mjs'),
    },
  })
  page = await app.page()
})
// The application goes first, as its shells work inside the home that is removed next.
afterEach(async () => {
  await app.dispose()
  removeHome(home)
})

test('a day of three agents is read, commented on, committed, pushed and merged', async () => {
  // Waits for the prompt before it types, and for the agent's own hint afterwards, so that later
  // input goes to the agent and not to the shell.
  const startAgent = async (name: string) => {
    await openSession(name)
    await shows('at-prompt>')
    await page.evaluate(id => api.sendTextToTerminal(id, 'claude\r'), idOf(name))
    await shows('? for shortcuts')
  }
  for (const name of AGENTS.slice(0, 2)) await startAgent(name)
  const edit = (place: string, name: string, line: number, text: string) => {
    const lines = readFileSync(inHome(place, name), 'utf8').split('\n')
    lines[line - 1] = text
    write(place, name, lines.join('\n'))
  }
  edit('one', 'prices', 3, 'in cents')
  // Only `prices` is committed. The next two edits stay in the working tree, so the review has to
  // show committed and uncommitted changes together.
  git('one', 'commit', '-qam', 'second')
  edit('one', ODD, 9, 'rounded')
  write('one', '새 파일', 'new\n')
  write('two', 'other', 'of the second agent\n')

  // The third one commits all the while, and its git never fails.
  let commits = 0
  const working = (async () => {
    while (commits >= 0 && commits < 60) {
      await new Promise(resolve => setTimeout(resolve, 100))
      // The stop may come during the sleep. Without this second look the loop would commit once
      // more and raise -1 to 0, and so run on.
      if (commits < 0) break
      write('three', 'log', String(commits))
      git('three', 'add', 'log')
      // The count rises before git runs, but nothing else in this process gets a turn until git is
      // done, so it always equals the commits made.
      git('three', 'commit', '-qm', `commit ${commits++}`)
    }
  })()
  await openSession('three')
  await press('Source Control')
  await shows('Commit (')
  // Git refuses a commit while another process holds the lock of the index. If reading the status
  // took that lock, a commit of the loop above could fail.
  for (let look = 0; look < 5; look++) await page.evaluate(path => api.getGitStatus(path), inHome('three'))
  await page.keyboard.press('Escape')
  await page.evaluate(() => api.getDiffSummary('three', 'base-branch'))

  await openSession('one')
  // Goes through a whole review: picks the file, its lines and the words, then sends. The dialog
  // must be gone at the end, or it would cover what is pressed next.
  const comment = async (file: string, lines: string[], text: string) => {
    await press('Review Diff')
    // Compares titles in the page, since a name with quotes and a line break is awkward in a
    // selector.
    const button = await page.waitForFunction(
      file =>
        [...document.querySelectorAll<HTMLElement>('dialog nav button')].find(({ title }) => title === file),
      {},
      file,
    )
    await (button as ElementHandle<HTMLElement>).click()
    for (const line of lines) {
      const place = await page.waitForFunction(
        line => [...document.querySelectorAll('[data-line]')].find(({ textContent }) => textContent === line),
        {},
        line,
      )
      await (place as ElementHandle<HTMLElement>).click()
    }
    // Whoever has picked lines writes about them, and each space is one.
    await page.keyboard.type(text)
    // What is written outlives the review.
    await page.keyboard.press('Escape')
    await press('Send')
    await page.waitForFunction(() => !document.querySelector('dialog'))
  }
  await comment('prices', ['in cents', 'line 3'], 'Why?')
  await comment(ODD, ['rounded'], 'Test it.')
  // Sending only puts the comments into the agent's input. This Enter hands over both as one
  // message, which is why the file holds a single line of JSON below.
  await page.evaluate(id => api.sendTextToTerminal(id, '\r'), idOf('one'))
  await app.until(() => existsSync(inHome('one', 'heard')), 'the comments')
  // The removed line comes first although it was clicked second: the order is that of the diff.
  expect(JSON.parse(readFileSync(inHome('one', 'heard'), 'utf8'))).toBe(
    `prices:3 를 봐줘\n\n     3 |-line 3\n     3 |+in cents\n\nWhy?\n\n${ODD}:9 를 봐줘\n\n     9 |+rounded\n\nTest it.`,
  )

  // To a chat, it comes as what its person is writing.
  await press('Chat')
  await page.waitForFunction(() => document.activeElement?.matches('.chat-view textarea'))
  await comment('prices', ['in cents'], 'Use a type')
  // After the review the focus must be back in the chat, as the draft is read from the focused
  // element.
  await page.waitForFunction(() => document.activeElement?.matches('.chat-view textarea'))
  const draft = await page.evaluate(() => (document.activeElement as HTMLTextAreaElement).value)
  expect(draft).toContain('+in cents\n\nUse a type')
  await page.keyboard.press('Enter')
  await app.until(() => readFileSync(inHome('one', 'heard'), 'utf8').includes('Use a type'), 'the draft')
  await press('Terminal')

  await press('Review Diff')
  await shows('rounded')
  edit('one', ODD, 9, 'to the cent')
  await press('Refresh')
  await shows('to the cent')
  // Whoever writes with an input method needs the comment to have the keyboard before the first letter.
  await page.evaluate(() => localStorage.setItem('writes-with-input-method', '1'))
  await (await page.$('[data-line]'))!.click()
  await page.waitForSelector('dialog textarea:focus')
  await page.keyboard.press('ArrowDown')
  // The click took the first line, so one step down from the still empty comment makes the second
  // line the current one.
  await page.waitForSelector('[role="listbox"]:focus [data-line]:nth-child(2)[data-current]')
  await page.evaluate(() => localStorage.removeItem('writes-with-input-method'))
  await press('Close')

  await press('Source Control')
  for (const name of [ODD, '새 파일']) {
    const button = await page.waitForFunction(
      name =>
        [...document.querySelectorAll<HTMLElement>('button')].find(
          ({ ariaLabel }) => ariaLabel === `Stage: ${name}`,
        ),
      {},
      name,
    )
    // Clicks from within the page, so the button need not be in view or uncovered.
    await (button as ElementHandle<HTMLElement>).evaluate(button => button.click())
  }
  // The odd file and the new one. `prices` is not among them, having been committed as "second".
  await named('Commit (2)')
  await page.focus('textarea[aria-label="Commit message"]')
  await page.keyboard.type('third "$(x)"')
  await press('Commit & Push')
  await shows('No changes')
  // Asks the bare repository, which only a push can have reached. The quotes and `$(x)` show that
  // no shell has read the message.
  expect(git('shared', 'log', '--format=%s', 'one')).toBe('third "$(x)"\nsecond\nfirst\n')
  await press('Close')

  // Both sides changed the same line.
  edit('shop', 'prices', 3, 'in euros')
  git('shop', 'commit', '-qam', 'ours')
  await (await named('one')).click({ button: 'right' })
  await press('Merge to main', 'menuitem')
  await answer('Merge Worktree', 'Merge')
  // Cancelling here leaves the merge open, to be finished by hand in the panel.
  await answer('Merge Conflict', 'Cancel')
  await openSession('shop')
  await press('Source Control')
  await shows('Merge in Progress')
  edit('shop', 'prices', 3, 'in cents')
  const merged = readFileSync(inHome('shop', 'prices'), 'utf8').replace(
    /^(<<<<<<<|=======|>>>>>>>).*\n/gm,
    '',
  )
  write('shop', 'prices', merged)
  await (await named('Mark as resolved: prices')).evaluate(button => (button as HTMLElement).click())
  await shows('All conflicts resolved!')
  await page.focus('textarea[aria-label="Commit message"]')
  await page.keyboard.type('merged')
  await commitByKeys()
  await shows('No changes')
  // `%p` lists the parents. "merged" and two hashes make three words, where an ordinary commit
  // would give two.
  expect(git('shop', 'log', '-1', '--format=%s %p').trim().split(' ')).toHaveLength(3)

  // Keeps the count before -1 overwrites it as the sign to stop. Awaiting the loop brings up any
  // error of its git, and then each commit must be on the branch.
  const made = commits
  commits = -1
  await working
  expect(git('three', 'rev-list', '--count', 'main..three').trim()).toBe(String(made))
})

test('whatever agents show and stage meanwhile, a commit takes what was read, where it was read', async () => {
  // Both worktrees have a staged file of the same name, so a commit in the wrong one would succeed
  // and be seen at the end.
  for (const name of AGENTS.slice(0, 2)) {
    write(name, 'new', name)
    git(name, 'add', 'new')
  }
  await openSession('one')
  await press('Source Control')
  await named('Commit (1)')
  // Nothing is focused by the test here, so opening the panel must have put the keyboard into the
  // message.
  await page.keyboard.type('Of one')
  // Nobody counts as writing any more who turns to a button.
  await press('Refresh')

  const { url, token } = JSON.parse(readFileSync(inHome('.orvane/control-api.json'), 'utf8'))
  const headers = { authorization: `Bearer ${token}` }
  // Asks for the other session from outside, while the panel holds a message for the first. Only a
  // notice may follow.
  await fetch(`${url}/v1/sessions/${idOf('two')}/focus`, { method: 'POST', headers })
  await shows('An agent has something to show in “agent two”.')
  // The window may have come to the front for it, whereupon the panel reads anew. That must not show the next file.
  await press('Refresh')
  await ready('Commit (1)')
  // Staged after the panel has read the folder. The next press must name the extra file instead of
  // committing it.
  write('one', 'secrets', '')
  git('one', 'add', 'secrets')
  await press('Commit (1)')
  await shows('1 more file was staged in the meantime.')
  await press('Unstage: secrets')
  await named('Commit (1)')
  await page.focus('textarea[aria-label="Commit message"]')
  await commitByKeys()
  await named('Commit (0)')
  const last = (name: string) => git(name, 'log', 'main..', '--format=%s', '--name-only')
  // One commit with `new` alone, without `secrets`, and none on the other branch.
  expect([last('one'), last('two')]).toEqual(['Of one\n\nnew\n', ''])
})

/** Signs in once the person has entered the code, which the file "confirmed" stands for. */
const GITHUB = `#!/bin/sh
cd ~
case "$1 $2" in
  'auth status') test -e confirmed ;;
  'auth login')
    echo '! First copy your one-time code: 8F3A-1C2D' >&2
    echo 'Open this URL to continue in your web browser: https://github.com/login/device' >&2
    until test -e confirmed; do sleep 0.1; done ;;
  'repo view') echo '{"name":"shop","owner":{"login":"studio"},"url":"https://github.com/studio/shop"}' ;;
  'pr create') printf '[{"number":7,"title":"%s","state":"OPEN","author":{"login":"me"},"url":"https://x.test"}]' "$4" > made ;;
  'pr list') cat made 2>/dev/null || echo '[]' ;;
  'run list') echo '[]' ;;
esac
`

test('the person pushes a new branch, signs in to GitHub with a code, and makes a pull request', async () => {
  mkdirSync(inHome('bin'))
  writeFileSync(inHome('bin/gh'), GITHUB, { mode: 0o755 })
  appendFileSync(inHome('.bash_profile'), `PATH="${inHome('bin')}:$PATH"\n`)
  await openSession('one')
  await press('Source Control')
  // What has taken another's place takes no press for a moment.
  const pressNext = async (name: string) => {
    await named(name)
    await new Promise(resolve => setTimeout(resolve, 450))
    await press(name)
  }
  // An agent leaves its branch committed, and no remote has it.
  await shows('not pushed yet')
  await pressNext('Push')
  await app.until(() => git('shared', 'branch').includes('one'), 'the branch')
  await press('GitHub')
  await pressNext('GitHub Login')
  await shows('8F3A-1C2D')
  // Gives up the first login while `gh` is still waiting, so the second shows that another can
  // follow it.
  await pressNext('Cancel')
  await pressNext('GitHub Login')
  await shows('https://github.com/login/device')
  // Ends the waiting loop in the script and lets `auth status` succeed from now on.
  write('', 'confirmed', '')
  await shows('studio/shop')
  await page.type('#pull-request-title', 'Prices in $cents')
  await press('Create PR')
  // The title has gone through `pr create` into a file and come back with `pr list`, and its
  // `$cents` must have survived.
  await shows('#7 Prices in $cents')
})
