// Makes the home folder of a trial, for a person who has Orvane and these programs, with a small repository to work in:
// node home.mjs <folder of the trial> <port of the model> <new|known> <program>=<its folder> …
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const [trial, port, person, ...installed] = process.argv.slice(2)
const programs = installed.map(one => one.split('='))
const url = `http://127.0.0.1:${port}`
const home = join(trial, 'home')
const project = join(home, 'shop')
const path = [
  ...programs.map(([, folder]) => join(folder, 'node_modules/.bin')),
  dirname(process.execPath),
  '/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin',
].join(':')

function write(file, content) {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content, null, 2))
}

const environment = {
  HOME: home,
  USER: 'root',
  LOGNAME: 'root',
  SHELL: '/bin/bash',
  LANG: 'C.UTF-8',
  TERM: 'xterm-256color',
  PATH: path,
  TMPDIR: join(trial, 'tmp'),
  DISPLAY: ':1',
  ...(process.env.ORVANE_BROWSER && { ORVANE_BROWSER: process.env.ORVANE_BROWSER }),
  // Test mode lets page.mjs look into the window. All else is as people have it.
  ORVANE_TEST_USERDATA: join(home, '.config/Orvane'),
  ORVANE_TEST_DEVTOOLS_PORT: 9222,
  ORVANE_TERM_DEBUG: 1,
  ORVANE_HOME: join(home, '.orvane'),
  ORVANE_ALLOW_HOOK_INSTALL: 1,
}
for (const [name] of programs) {
  const { environment: own, settings } = await import(`./programs/${name}.mjs`)
  Object.assign(environment, own(url))
  for (const [file, content] of Object.entries(settings(url, project, person === 'new')))
    write(join(home, file), content)
}
write(
  join(trial, 'environment'),
  Object.entries(environment)
    .map(([name, value]) => `${name}=${value}\n`)
    .join(''),
)
for (const folder of ['tmp', 'model']) mkdirSync(join(trial, folder))

// Login shells set a PATH of their own.
for (const file of ['.bash_profile', '.bashrc'])
  write(join(home, file), `PS1='\\w $ '\nexport PATH='${path}'\n`)
write(join(home, '.gitconfig'), '[user]\n  name = Somebody\n  email = somebody@example.com\n')
write(join(environment.ORVANE_TEST_USERDATA, 'config.json'), {
  settings: {
    hasCompletedOnboarding: true,
    showSessionStatus: true,
    defaultShell: '/bin/bash',
    controlApi: { enabled: true, port: 0, aiFolderName: 'AI Work' },
  },
  workspaces: [{ id: 'shop', name: 'shop', path: project, sessions: [] }],
})

write(join(project, 'README.md'), '# Shop\n\nSells apples and pears.\n')
write(join(project, 'src/sum.ts'), 'export const sum = (a: number, b: number) => a + b\n')
const git = (...args) => execFileSync('git', args, { cwd: project, env: { PATH: path, HOME: home } })
git('init', '-q', '-b', 'main')
git('add', '.')
git('commit', '-q', '-m', 'Begin the shop')
