/*
 * Gathers the licence texts of what a release holds from others and writes them into one file.
 * Packages come from the lists that the two builds leave in dist, from the fonts in USES and from
 * runtimePackages(), and each path becomes one section with its use and its licence. What packages
 * have built in follows, and Node.js comes last. A package without a known use or without a
 * licence text ends the run with a Refusal, before anything is written. Both builds must have run
 * first, since their lists are read here.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { nodeLicense, PROJECT, Refusal, readJson, runtimePackages } from '../project.mjs'

/** The packages that a release holds, and what for. Those that only other packages need aren't listed. */
export const USES = {
  '@fontsource-variable/inter': 'the letters of the windows and of the phone page',
  '@fontsource-variable/jetbrains-mono':
    'code, and terminals where the system has no font of its own for them. Its lines and blocks were cut out of the whole font',
  '@fontsource/nanum-gothic-coding':
    'terminals on the phone page, cut down to printable ASCII and the 2,350 Hangul syllables of KS X 1001. The cut font has a name of its own, so no Reserved Font Name is its primary name',
  '@vscode/ripgrep': 'searching in files',
  '@xterm/addon-fit': 'terminals',
  '@xterm/addon-web-links': 'links in terminals',
  '@xterm/addon-webgl': 'drawing terminals',
  '@xterm/headless': 'reading what terminals show',
  '@xterm/xterm': 'terminals',
  'better-sqlite3': 'reading conversations that an agent keeps in a database',
  diff: 'making one memo of what two people wrote',
  'highlight.js': 'the colours of code',
  'html2canvas-pro': 'pictures of the phone page in reports of testers',
  jiti: 'running plugins that are written in TypeScript',
  lowlight: 'the colours of code',
  'lucide-react': 'icons',
  'node-pty': 'running shells',
  re2js: 'patterns that lines of loops are compared with',
  react: 'the pages',
  'react-dom': 'the pages',
  'smol-toml': "reading an agent's settings",
  uqr: 'the code that a phone scans. “QR Code” is a registered trademark of DENSO WAVE INCORPORATED',
  'web-push': 'alerts on phones',
  ws: 'connections that phones keep open',
  zod: 'checking what comes from outside',
  zustand: "the pages' state",
}

/** They name the MIT licence and come without its text: who holds the rights. */
const HOLDERS = { '@xterm/headless': 'The xterm.js authors', http_ece: 'Martin Thomson' }

/** What packages have built in and say nothing of. */
const partsOfPackages = () => [
  {
    name: 'ripgrep',
    project: 'https://github.com/BurntSushi/ripgrep',
    use: '@vscode/ripgrep',
    license: 'MIT',
    text: mitLicense('2015 Andrew Gallant'),
  },
  {
    name: 'PCRE2',
    project: 'https://github.com/PCRE2Project/pcre2',
    use: 'ripgrep',
    license: 'BSD-3-Clause',
    text: readFileSync(new URL('pcre2-license.txt', import.meta.url), 'utf8'),
  },
  {
    name: 'Babel',
    project: 'https://babel.dev',
    use: 'jiti',
    license: 'MIT',
    text: mitLicense('2014-present Sebastian McKenzie and other contributors'),
  },
]

const INTRODUCTION = `# Third-party notices

Orvane includes code from the projects listed below. Each keeps its own licence; the full text stands here where the licence asks for it. The same text is in Settings, in the line with the version, under "licenses".
`

const NOTICES = join(PROJECT, 'dist/renderer/notices.txt')

/** What the settings show under "licenses": all that a release holds and others made. */
export function ensureNotices(isOutdated) {
  if (!isOutdated && existsSync(NOTICES)) return
  // The old file goes first: if a Refusal stops the work below, the next call finds no file and
  // tries again, even when it isn't told that anything is outdated.
  rmSync(NOTICES, { force: true })
  const locked = readJson('package-lock.json').packages
  // One package can be installed at several depths in different versions, so the path must end
  // with the name and its entry must have the version that was built in.
  const builtIn = ['renderer', 'main']
    .flatMap(folder => readJson(`dist/${folder}/.vite/licenses.json`))
    .map(({ name, version }) =>
      Object.keys(locked).find(
        path => path.endsWith(`node_modules/${name}`) && locked[path].version === version,
      ),
    )
  const fonts = Object.keys(USES).flatMap(name =>
    name.startsWith('@fontsource') ? `node_modules/${name}` : [],
  )
  // A package can be both built in and needed at run time; the Set keeps it to one section.
  const paths = [...new Set([...builtIn, ...fonts, ...runtimePackages()])]
  const nameOf = path => path.split('node_modules/').at(-1)
  const sections = paths
    .sort((a, b) => nameOf(a).localeCompare(nameOf(b)))
    .map(path => {
      const name = nameOf(path)
      const needs = ({ dependencies, optionalDependencies }) =>
        name in { ...dependencies, ...optionalDependencies }
      // Only packages that are in the notices themselves count as users. With no entry in USES and
      // no user, the joined text is empty, which packageSection refuses.
      const users = paths.filter(user => needs(locked[user])).map(nameOf)
      return packageSection(path, USES[name] ?? users.join(', '))
    })
  const nodeFile = nodeLicense()
  const node = sectionOf({
    name: 'Node.js',
    project: `https://nodejs.org, version ${process.versions.node}`,
    use: 'running Orvane',
    license: 'MIT, and those of the parts that it brings',
    text: nodeFile && readFileSync(nodeFile, 'utf8'),
  })
  // The file is written in one go after every section was made. Each part ends with a line break,
  // so joining with one more leaves an empty line between them.
  writeFileSync(NOTICES, [INTRODUCTION, ...sections, ...partsOfPackages().map(sectionOf), node].join('\n'))
}

function packageSection(path, use) {
  const { name, version, license, homepage, repository } = readJson(join(path, 'package.json'))
  if (!use)
    throw new Refusal(`Orvane includes ${name} now: say in scripts/set-up/notices.mjs what it is used for.`)
  // A licence file of the package's own comes first. The fallback needs both the MIT licence and
  // an entry in HOLDERS; an empty licence file doesn't reach it and is refused below.
  const text = licenseOf(path) ?? (license === 'MIT' && HOLDERS[name] && mitLicense(HOLDERS[name]))
  if (!text) throw new Refusal(`${name} has no licence text, so Orvane may not include it.`)
  // In package.json, repository is either an object with a url or a plain string; a string has no
  // url and is taken as it is.
  const place = homepage ?? repository?.url ?? repository ?? name
  return sectionOf({ name, project: `${place}, version ${version}`, use, license, text })
}

function licenseOf(path) {
  // Matches by the beginning of the name in any case, such as LICENSE, licence.md or COPYING.
  // Several files are joined; with none the result is undefined, which lets the caller fall back.
  const files = readdirSync(join(PROJECT, path)).filter(file => /^(licen[cs]e|copying)/i.test(file))
  if (files.length > 0) return files.map(file => readFileSync(join(PROJECT, path, file), 'utf8')).join('\n')
}

/** Its terms are the same everywhere. */
function mitLicense(holder) {
  const text = licenseOf('node_modules/react')
  return `Copyright (c) ${holder}\n\n${text.slice(text.indexOf('Permission is hereby granted'))}`
}

/**
 * Without a text, as when nodeLicense() finds no file, the section ends after the list and has no
 * code block.
 */
const sectionOf = ({ name, project, use, license, text }) => `## ${name}

- Project: ${project}
- Used for: ${use}
- License: ${license}
${text ? `\n\`\`\`\n${text.trim()}\n\`\`\`\n` : ''}`
