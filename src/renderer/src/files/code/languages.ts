/** The languages that files are coloured as, by the extensions of their names. */
const EXTENSIONS = {
  javascript: 'js mjs cjs vue svelte',
  jsx: 'jsx',
  typescript: 'ts',
  tsx: 'tsx',
  html: 'html htm',
  css: 'css',
  scss: 'scss',
  sass: 'sass',
  less: 'less',
  json: 'json',
  yaml: 'yaml yml',
  toml: 'toml',
  xml: 'xml',
  markdown: 'md mdx',
  bash: 'sh bash zsh env',
  git: 'gitignore',
  powershell: 'ps1',
  python: 'py',
  ruby: 'rb',
  go: 'go',
  rust: 'rs',
  java: 'java',
  kotlin: 'kt',
  swift: 'swift',
  c: 'c h',
  cpp: 'cpp hpp',
  csharp: 'cs',
  php: 'php',
  sql: 'sql',
  graphql: 'graphql gql',
  docker: 'dockerfile',
  makefile: 'makefile',
} as const

/**
 * `text` has no extensions: it is the fallback, and useColouredLines leaves it without colours.
 */
export type FileLanguage = keyof typeof EXTENSIONS | 'text'

/**
 * `yaml yml` becomes two entries, both leading to yaml.
 */
const BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, extensions]) =>
    extensions.split(' ').map(extension => [extension, language as FileLanguage] as const),
  ),
)

export function getLanguageFromPath(path: string): FileLanguage {
  const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase()
  if (name === 'dockerfile') return 'docker'
  if (name === 'makefile') return 'makefile'
  // Without this, `.env.local` would be looked up as `local` and end as text.
  if (name.startsWith('.env')) return 'bash'
  // Without a dot lastIndexOf gives -1, so the whole name is looked up: `readme` isn't found and
  // becomes text, while `.gitignore` is found as `gitignore`.
  return BY_EXTENSION.get(name.slice(name.lastIndexOf('.') + 1)) ?? 'text'
}

const IMAGES = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'ico', 'bmp'])

export const isImageFile = (path: string) => IMAGES.has(path.slice(path.lastIndexOf('.') + 1).toLowerCase())
